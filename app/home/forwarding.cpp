/*
 * Prepares the page for forwarding and sends the messages to the chosen chats. Once QML has set
 * the properties, the previews and the possible targets are read one time; after that, searching
 * and choosing work on this stored list. The chosen chats are kept by id, apart from the visible
 * rows, so a choice survives a search that hides it. Each change runs through show, which builds
 * the rows anew and emits changed for the properties that depend on them. Sending closes the page
 * at once, and the result is told later through Home.
 */
#include "app/home/forwarding.h"

#include "app/files/file_texts.h"
#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "core/fold.h"
#include "core/text.h"
#include "messenger/files.h"
#include "messenger/groups.h"
#include "platform/desktop/pictures.h"

#include <algorithm>
#include <set>

namespace velmo {
namespace {

QString label_of(const FileView& file) {
    switch (file.kind) {
    case FileKind::Image:
        return "Photo";
    case FileKind::Voice:
        return "Voice note";
    case FileKind::Round:
        return "Video message";
    // These kinds have no label of their own and are shown by file name. With no default branch, a
    // compiler can warn when a new kind isn't handled here.
    case FileKind::File:
    case FileKind::Sticker:
    case FileKind::StickerSet:
        break;
    }
    return shown_file_name(QString::fromStdString(file.name));
}

ForwardedMessage preview_of(const MessageEntry& message) {
    const QString text = one_line(message.text.value_or(""));
    ForwardedMessage preview{.author = message.mine ? "You" : QString::fromStdString(message.author_name),
                             .text = text,
                             .icon = "message-circle",
                             .picture = {}};
    // A message without a file is clipped text with the icon set above. With a file, the label
    // goes before the caption, as in "Photo · At the lake".
    if (!message.file) {
        constexpr std::size_t most = 140;
        preview.text = QString::fromStdString(text::clip(text.toStdString(), most));
        return preview;
    }
    const FileView& file = *message.file;
    preview.text = text.isEmpty() ? label_of(file) : label_of(file) + " · " + text;
    preview.icon = icon_of_file(QString::fromStdString(file.name), QString::fromStdString(file.mime));
    if (file.thumb)
        preview.picture = pictures::read_small(*file.thumb);
    return preview;
}

QString sent_notice(const QStringList& titles) {
    switch (titles.size()) {
    case 0:
        return "Forwarded";
    case 1:
        return "Forwarded to " + titles[0];
    case 2:
        return QStringLiteral("Forwarded to %1 and %2").arg(titles[0], titles[1]);
    default:
        // The first title is named and the rest counted: three titles give "Forwarded to Ann and 2
        // others".
        return QStringLiteral("Forwarded to %1 and %2 others").arg(titles[0]).arg(titles.size() - 1);
    }
}

} // namespace

// QML calls this after setting the properties, so m_home and m_messages are ready here but not in
// the constructor. The targets must be read before show, which filters them.
void Forwarding::componentComplete() {
    read_previews();
    read_targets();
    show();
}

void Forwarding::read_previews() {
    constexpr qsizetype most = 3;
    for (const QString& id : m_messages) {
        const auto message = views::message(m_home->app()->messenger(), id.toStdString());
        // Of five messages that still exist, three get a preview and two are counted as others. A
        // message that can't be found adds 0 and appears in neither.
        if (message && m_previews.size() < most)
            m_previews += QVariant::fromValue(preview_of(*message));
        else
            m_others += message.has_value();
    }
    Q_EMIT previewsChanged();
}

void Forwarding::read_targets() {
    const Messenger& messenger = m_home->app()->messenger();
    std::set<AccountId> contacts;
    for (const Person& person :
         views::contacts_in_state(messenger, ContactState::Active).value_or(std::vector<Person>()))
        contacts.insert(person.account);
    const auto can_receive = [&](const ChatEntry& chat) {
        // A direct chat qualifies if its peer is an active contact, and a group if the user hasn't
        // left it. Secret chats fail both tests and are not offered.
        if (chat.kind != ChatKind::Group)
            return chat.kind == ChatKind::Direct && chat.peer && contacts.contains(*chat.peer);
        const auto group = views::group_summary(messenger, chat.id);
        return group && !group->left;
    };
    for (const ChatEntry& chat : m_home->app()->chats()) {
        if (can_receive(chat))
            m_targets.push_back({.chat = QString::fromStdString(chat.id),
                                 .title = QString::fromStdString(chat.title),
                                 .identity = QString::fromStdString(chat.peer.value_or(chat.id)),
                                 .group = chat.kind == ChatKind::Group});
    }
}

void Forwarding::set_query(const QString& query) {
    m_query = query;
    show();
}

void Forwarding::toggle(const QString& chat) {
    // Removing nothing means the chat wasn't chosen yet, so it is added at the end. That keeps the
    // order of choosing, which titles relies on.
    if (m_chosen.removeAll(chat) == 0)
        m_chosen += chat;
    show();
}

void Forwarding::show() {
    // Query and titles are folded in the same way, so that they can be compared. An empty query is
    // contained in every title and shows all targets.
    const auto query = text::fold(m_query.trimmed().toStdString());
    std::vector<ForwardTarget> rows;
    for (const ForwardTarget& target : m_targets) {
        if (!text::fold(target.title.toStdString()).contains(query))
            continue;
        rows.push_back(target);
        rows.back().chosen = m_chosen.contains(target.chat);
    }
    // The heading and the card's ends depend on which rows match, so they are set on these copies
    // and not in m_targets. A single match is both the start and the end of the card.
    if (!rows.empty()) {
        rows.front().heading = "Send to";
        rows.front().starts_card = true;
        rows.back().ends_card = true;
    }
    m_rows.show(std::move(rows));
    Q_EMIT changed();
}

QStringList Forwarding::titles() const {
    QStringList titles;
    for (const QString& chat : m_chosen) {
        const auto target = std::ranges::find(m_targets, chat, &ForwardTarget::chat);
        if (target != m_targets.end())
            titles += target->title;
    }
    return titles;
}

QString Forwarding::send_text() const {
    constexpr std::size_t most = 18;
    if (m_chosen.isEmpty())
        return "Send";
    const QStringList names = titles();
    // One chosen chat is named, in at most 18 units of clip's length; several give a number, as in
    // "Send to 3". If the title can't be found, a single chat gives "Send to 1".
    return "Send to " + (m_chosen.size() == 1 && !names.isEmpty()
                             ? QString::fromStdString(text::clip(names[0].toStdString(), most))
                             : QString::number(m_chosen.size()));
}

void Forwarding::send() {
    if (m_chosen.isEmpty())
        return;
    const auto as_texts = [](const QStringList& list) {
        std::vector<std::string> texts;
        for (const QString& text : list)
            texts.push_back(text.toStdString());
        return texts;
    };
    QStringList names;
    for (const QString& title : titles())
        names += in_its_own_direction(title);
    // The page closes below while the operation may still be running. The callback therefore holds
    // home and the names instead of this object, and is tied to home.
    Home* const home = m_home;
    when_done(operations::forward(home->app()->messenger(), as_texts(m_messages), as_texts(m_chosen),
                                  m_comment.trimmed().toStdString()),
              home, [home, names](const Result<operations::Forwarded>& result) {
                  // Partial success counts as an error too, with a milder text: sent 2 and failed
                  // 1 gives "Couldn't forward everything."
                  if (!result || result->sent == 0)
                      Q_EMIT home->toldInChat("Couldn't forward that.", true);
                  else if (result->failed > 0)
                      Q_EMIT home->toldInChat("Couldn't forward everything.", true);
                  else
                      Q_EMIT home->toldInChat(sent_notice(names), false);
              });
    Q_EMIT home->forwarding();
    home->closePage();
}

} // namespace velmo
