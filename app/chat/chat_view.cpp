#include "app/chat/chat_view.h"

#include "app/calls/calls.h"
#include "app/chat/attachments.h"
#include "app/chat/chat_find.h"
#include "app/chat/chat_heading.h"
#include "app/chat/chat_history.h"
#include "app/chat/chat_stickers.h"
#include "app/chat/composer.h"
#include "app/chat/message_actions.h"
#include "app/chat/message_list.h"
#include "app/chat/poll_form.h"
#include "app/chat/selection.h"
#include "app/chat/voice_input.h"
#include "app/content/file_actions.h"
#include "app/content/voice_player.h"
#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "app/ui/screen_readers.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"

#include <ranges>

namespace velmo {

ChatView::ChatView()
    : m_group(std::make_unique<Group>()), m_heading(std::make_unique<ChatHeading>(*this)),
      m_messages(std::make_unique<ChatHistory>(*this)), m_composer(std::make_unique<Composer>(*this)),
      m_find(std::make_unique<ChatFind>(*this)), m_selection(std::make_unique<Selection>(*this)),
      m_actions(std::make_unique<MessageActions>(*this)), m_attachments(std::make_unique<Attachments>(*this)),
      m_files(std::make_unique<FileActions>()), m_stickers(std::make_unique<ChatStickers>(*this)),
      m_voice_input(std::make_unique<VoiceInput>(*this)), m_voice(std::make_unique<VoicePlayer>()) {
    m_notice_time.setSingleShot(true);
    connect(&m_notice_time, &QTimer::timeout, this, [this] { set_notice({}, false); });
    m_sought_time.setSingleShot(true);
    m_sought_time.setInterval(std::chrono::milliseconds(2500));
    connect(&m_sought_time, &QTimer::timeout, this, [this] { set_sought({}); });
}

ChatView::~ChatView() = default;

void ChatView::componentComplete() {
    connect(m_home, &Home::chatChanged, this, [this] { open(m_home->chat()); });
    connect(m_home, &Home::chatOpened, this, [this] {
        // Whoever scrolled up and opens the same chat again wants to see what has arrived meanwhile.
        if (const ChatEntry* chat = entry(); chat && chat->unread > 0)
            scroll_to_end();
    });
    connect(m_home, &Home::messageWanted, this, &ChatView::goTo);
    connect(m_home, &Home::watchedChanged, this, &ChatView::mark_read);
    connect(m_home, &Home::forwarding, m_selection.get(), &Selection::stop);
    // What is said in a call isn't meant for the voice note.
    connect(m_home->calls(), &Calls::callChanged, this, [this] {
        if (m_home->calls()->call())
            m_voice_input->put_aside();
    });
    app().follow(this, [this](const events::CallConnected&) { m_voice_input->put_aside(); });
    connect(m_home, &Home::toldInChat, this, [this](const QString& text, bool is_error) {
        if (is_error)
            show_error(text);
        else
            show_notice(text);
    });
    connect(&app(), &AppModel::chatsChanged, this, [this] {
        Q_EMIT entryChanged();
        mark_read();
    });
    connect(&app(), &AppModel::messagesChanged, this, [this](const QString& chat) {
        if (chat == m_chat)
            reload_soon();
    });
    connect(&app(), &AppModel::messageArrived, this, &ChatView::read_aloud);
    app().follow(this, [this](const events::Dropped& refused) {
        if (refused.conversation == m_chat.toStdString())
            show_error(failureText(QString::fromStdString(refused.reason)));
    });
    follow_files();
    connect(&app(), &AppModel::refreshed, this, &ChatView::reload_soon);
    // The messages show names, and "Today" above them.
    connect(&app(), &AppModel::myNameChanged, this, &ChatView::reload_soon);
    connect(&app(), &AppModel::contactsChanged, this, &ChatView::reload_soon);
    connect(&app(), &AppModel::minutePassed, this, [this] {
        if (std::exchange(m_today, QDate::currentDate()) != m_today)
            reload_soon();
    });
    connect(&app(), &AppModel::leaving, this, [this] {
        m_attachments->close();
        m_composer->put_aside();
        m_voice_input->put_aside();
    });
    connect(m_list, &MessageList::moved, this, &ChatView::load_more);
    connect(m_list, &MessageList::moved, this, &ChatView::mark_read);
    // Queued, because the chat may be opened at an old message.
    connect(m_list, &MessageList::visibleChanged, this, &ChatView::mark_read, Qt::QueuedConnection);
    connect(m_list, &MessageList::newestWanted, this, [this] { m_messages->reload({}); });
    connect(m_messages.get(), &ChatHistory::completeChanged, this, &ChatView::mark_read);
    connect(m_group.get(), &Group::changed, this, [this] {
        if (!m_group->left())
            return;
        // After leaving the group, nothing of this can be sent any more, and nobody would notice that the
        // microphone is on.
        m_voice_input->put_aside();
        m_attachments->close();
        closePollForm();
    });
    m_group->set_app(&app());
    m_heading->follow();
    open(m_home->chat());
}

/// Events about a file only affect its own row, which follows the progress by itself.
void ChatView::follow_files() {
    const auto refresh = [this](const auto& event) {
        if (event.conversation == m_chat.toStdString())
            m_messages->refresh_file(event.file);
    };
    app().follow(this, [refresh](const events::FileDone& event) { refresh(event); });
    app().follow(this, [refresh](const events::FileFailed& event) { refresh(event); });
    app().follow(this, [refresh](const events::FileSaved& event) { refresh(event); });
    app().follow(this, [this, refresh](const events::FileProgress& event) {
        if (!m_messages->is_underway(event.file))
            refresh(event);
    });

    m_files->set_app(&app());
    connect(m_home, &Home::fileWanted, m_files.get(), [this](const QString& file, bool in_folder) {
        if (in_folder)
            m_files->show_in_folder(file.toStdString());
        else
            m_files->open(file.toStdString());
    });
    connect(m_files.get(), &FileActions::saved, this, [this](bool well) {
        if (well)
            show_notice("Saved");
        else
            show_error("Couldn't save that file.");
    });
    connect(m_files.get(), &FileActions::notOpened, this, [this] { show_error("Couldn't open that file."); });

    connect(&app(), &AppModel::chatRemoved, m_voice_input.get(), &VoiceInput::forget);
    m_voice->set_app(app());
    connect(m_voice.get(), &VoicePlayer::failed, this,
            [this] { show_error("Couldn't play that voice note."); });
}

/// Bindings call this before the view has its `home`.
const ChatEntry* ChatView::entry() const {
    return m_chat.isEmpty() ? nullptr : app().chat(m_chat.toStdString());
}

bool ChatView::is_secret() const {
    const ChatEntry* chat = entry();
    return chat && chat->kind == ChatKind::Secret;
}

void ChatView::open(const QString& chat) {
    if (chat == m_chat)
        return;
    m_attachments->close();
    m_chat = chat;
    m_group->set_chat(chat);
    set_notice({}, false);
    set_sought({});
    m_selection->stop();
    m_find->close();
    closePollForm();
    m_stickers->close();
    m_unfolded.clear();
    Q_EMIT unfoldedChanged();
    m_composer->open(chat);
    m_voice_input->open(chat);
    m_voice->forget_wanted();
    m_messages->open();
    m_newest = m_messages->newest();
    Q_EMIT chatChanged();
    Q_EMIT entryChanged();
    Q_EMIT composerWanted();
}

/// Many changes may arrive at once, so they are read together before the next frame.
void ChatView::reload_soon() {
    if (!std::exchange(m_reloading, true))
        QMetaObject::invokeMethod(this, &ChatView::reload, Qt::QueuedConnection);
}

void ChatView::reload() {
    m_reloading = false;
    if (m_chat.isEmpty())
        return;
    const bool follows = m_list->at_end() && m_messages->is_complete();
    m_messages->reload(follows ? std::nullopt : std::optional(m_list->first_visible()));
    if (has_new_own_message())
        scroll_to_end();
    m_selection->refresh();
    m_composer->refresh();
    if (const auto shown = home().picture().value<ChatItem>(); shown.message && !m_messages->has(shown.id()))
        home().closePicture();
    m_find->refresh();
    mark_read();
}

/// Whether the user has just sent something, perhaps from another device, and so wants to see it. Lines that
/// velmo adds don't count, because they mustn't scroll the view.
bool ChatView::has_new_own_message() {
    const auto before = std::exchange(m_newest, m_messages->newest());
    const auto place = [](const MessageEntry& message) { return std::tie(message.ts, message.id); };
    return m_newest && m_newest->mine && !item_below(nullptr, m_newest).is_event() &&
           (!before || place(*before) < place(*m_newest));
}

/// Loads more messages before they come into view. The calls are queued, because the list mustn't change
/// during its layout.
void ChatView::load_more() {
    constexpr int ahead = 15;
    const int last = m_messages->rowCount() - 1;
    if (m_list->first_visible() < ahead)
        QMetaObject::invokeMethod(m_messages.get(), &ChatHistory::load_older, Qt::QueuedConnection);
    if (last - m_list->last_visible() < ahead)
        QMetaObject::invokeMethod(m_messages.get(), &ChatHistory::load_newer, Qt::QueuedConnection);
}

/// Runs one operation at a time. Messages only count as read while the user looks at the newest ones, not at
/// another window, a page, a call that fills the window, or old messages.
void ChatView::mark_read() {
    const bool follows =
        m_home->watched() && m_list->isVisible() && m_list->at_end() && m_messages->is_complete();
    app().set_followed_chat(follows ? m_chat : QString());
    const ChatEntry* chat = entry();
    if (!follows || !chat || chat->unread == 0)
        return;
    if (m_marking_read) {
        m_read_again = true;
        return;
    }
    m_marking_read = true;
    when_done(operations::mark_read(messenger(), chat->id), this, [this](const Result<>&) {
        m_marking_read = false;
        if (std::exchange(m_read_again, false))
            mark_read();
    });
}

bool ChatView::scroll_to(const QString& message) {
    const std::string id = message.toStdString();
    if (!m_messages->row_of(id) && !m_messages->load_around(id))
        return false;
    m_list->scrollToRow(*m_messages->row_of(id), 0.5);
    return true;
}

void ChatView::goTo(const QString& message) {
    if (!scroll_to(message))
        return show_notice("That message isn't here any more.");
    set_sought(message);
    m_sought_time.start();
}

void ChatView::scroll_to_end() {
    if (!m_messages->is_complete())
        m_messages->reload({});
    m_list->scrollToEnd();
}

std::optional<QPointF> ChatView::place_of_newest(bool mine) const {
    const auto& items = m_messages->items();
    const auto newest = std::ranges::find_if(items | std::views::reverse, [mine](const ChatItem& item) {
        return !item.is_event() && item.mine() == mine;
    });
    const QQuickItem* row =
        newest == items.rend() ? nullptr : m_list->item_of(static_cast<int>(items.rend() - newest) - 1);
    if (!row)
        return {};
    return row->mapToScene({0.4 * row->width(), row->property("messageTop").toReal() + 14});
}

bool ChatView::escape() {
    return m_stickers->close() || m_voice_input->cancel() || closePollForm() || m_attachments->close() ||
           m_find->close() || m_selection->stop() || m_composer->escape();
}

QString ChatView::nameOf(const QString& account) const {
    if (account == app().account())
        return app().my_name();
    if (const GroupMember* member = m_group->member(account.toStdString()))
        return one_line(member->name);
    const ChatEntry* chat = entry();
    return chat && chat->peer == account.toStdString() ? one_line(chat->title) : QString();
}

QStringList ChatView::mentionedNames(const ChatItem& item) const {
    return mentioned_names(*m_group, *item.message);
}

void ChatView::unfold(const QString& button) {
    if (!m_unfolded.removeOne(button))
        m_unfolded += button;
    Q_EMIT unfoldedChanged();
}

void ChatView::openPollForm() {
    m_poll_form = std::make_unique<PollForm>(*this);
    connect(m_poll_form.get(), &Errand::done, this, [this] {
        closePollForm();
        scroll_to_end();
    });
    Q_EMIT pollFormChanged();
}

/// Deletes the form later, because its button may still be handling the click.
bool ChatView::closePollForm() {
    if (!m_poll_form)
        return false;
    m_poll_form.release()->deleteLater();
    Q_EMIT pollFormChanged();
    Q_EMIT composerWanted();
    return true;
}

/// Who uses a screen reader would otherwise have to look for an answer. A reaction is no message of its own.
void ChatView::read_aloud(const events::MessageArrived& arrived) {
    if (arrived.open != m_chat.toStdString() || m_home->visible_chat() != m_chat)
        return;
    QString text = QString::fromStdString(arrived.title + ": " + arrived.body);
    if (auto message = views::message(messenger(), arrived.message))
        text =
            item_below(nullptr, std::make_shared<const MessageEntry>(std::move(*message))).spoken_content();
    ScreenReaders::tell(m_list, text);
}

QString ChatView::failureText(const QString& reason) const {
    const ChatEntry* chat = entry();
    const QString name =
        chat && chat->peer ? in_its_own_direction(QString::fromStdString(chat->title)) : "Somebody";
    if (reason == "offline")
        return name + " is offline.";
    if (reason == "limit")
        return name + " is offline, and no more messages can wait for them today.";
    if (reason == "too_big")
        return name + " is offline, and the message is too long to wait for them.";
    if (reason == "interrupted")
        return "velmo was closed before the file had been read.";
    if (const auto person = chat && chat->peer ? views::person(messenger(), *chat->peer) : std::nullopt;
        person && person->state == ContactState::Blocked)
        return "You blocked them. Unblock them in their Info first.";
    return "Couldn't send (" + (reason.isEmpty() ? "failed" : reason) + ").";
}

QString ChatView::lifetime() const {
    const ChatEntry* chat = entry();
    const std::int64_t seconds = chat ? chat->timer : 0;
    constexpr std::int64_t hour = 3600;
    constexpr std::int64_t day = 24 * hour;
    switch (seconds) {
    case 0:
        return {};
    case hour:
        return "1 hour";
    case day:
        return "1 day";
    case 7 * day:
        return "1 week";
    default:
        return seconds > hour ? QStringLiteral("%1 hours").arg(seconds / hour)
                              : QStringLiteral("%1 min").arg(seconds / 60);
    }
}

void ChatView::show_notice(const QString& text) {
    set_notice(text, false);
    m_notice_time.start(std::chrono::seconds(3));
}

void ChatView::show_error(const QString& text) {
    set_notice(text, true);
    m_notice_time.start(std::chrono::seconds(4));
}

void ChatView::set_notice(const QString& text, bool is_error) {
    m_notice = text;
    m_notice_is_error = is_error;
    Q_EMIT noticeChanged();
}

void ChatView::set_sought(const QString& message) {
    m_sought = message;
    Q_EMIT soughtChanged();
}

} // namespace velmo
