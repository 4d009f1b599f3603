/*
 * Builds the sidebar's rows from the app's model and keeps them up to date. Changes to the list of
 * chats, the contacts or the minute rebuild the whole list through read_all, while presence,
 * typing and voice channel changes go through read_if, which replaces just the rows concerned.
 * Both paths use row_of, which knows nothing of a row's position, so headings are added by the
 * callers. Bursts of chat changes are slowed down by m_pause and m_outdated, which together
 * remember that a rebuild is still owed.
 */
#include "app/home/chat_rows.h"

#include "app/locale/dates.h"
#include "app/locale/texts.h"
#include "messenger/calls.h"
#include "messenger/chats.h"

#include <ranges>

namespace velmo {
namespace {

bool is_secret(const ChatEntry& chat) { return chat.kind == ChatKind::Secret; }

/// Names the people waiting for the user's answer, or says how many the user is waiting for.
QString summary_of(const std::vector<Person>& requests, const std::vector<GroupSummary>& invites,
                   std::size_t pending) {
    // read_all asks for this row only if one of the three lists has entries, so pending is at
    // least 1 here.
    if (requests.empty() && invites.empty())
        return QString("%1 sent, waiting for %2 to accept")
            .arg(pending)
            .arg(pending == 1 ? "them" : "people");
    QStringList names;
    for (const Person& person : requests | std::views::take(3)) {
        const QString name = one_line(person.name);
        names += name.isEmpty() ? "Someone" : in_its_own_direction(name);
    }
    // People come first and groups fill what is left of three places: two requests and four
    // invites give two people and one group. With three or more requests nothing is left, and the
    // count is 0, never negative.
    for (const GroupSummary& group : invites | std::views::take(3 - names.size()))
        names += in_its_own_direction(one_line(group.title));
    return names.join(", ");
}

/// Says who is typing in a chat. Empty if nobody is.
QString typing_line(const Messenger& messenger, const ChatEntry& chat) {
    const auto accounts = views::typing_in(messenger, chat.id);
    // Outside groups the title already tells who it is, so no name is given.
    if (accounts.empty() || chat.kind != ChatKind::Group)
        return accounts.empty() ? "" : "typing…";
    // If the members can't be read, the list is empty and everyone typing becomes "Someone".
    const auto members = views::group_members(messenger, chat.id).value_or(std::vector<GroupMember>());
    const auto first_name = [&](const AccountId& account) {
        const auto member = std::ranges::find(members, account, &GroupMember::account);
        // Takes the part before the first space, so "Ann Lee" becomes "Ann".
        const QString name = member == members.end() ? "" : one_line(member->name).section(' ', 0, 0);
        return name.isEmpty() ? "Someone" : in_its_own_direction(name);
    };
    QString names = first_name(accounts[0]);
    if (accounts.size() == 2)
        names += ", " + first_name(accounts[1]);
    // One name stands for itself and the number for the rest: four people typing give "Ann +3
    // typing…". Two people are both named instead.
    if (accounts.size() > 2)
        names += QString(" +%1").arg(accounts.size() - 1);
    return names + (accounts.size() == 1 ? " is typing…" : " typing…");
}

QString spoken_presence(int presence) {
    switch (presence) {
    case PresenceDot::Online:
        return "online";
    case PresenceDot::Idle:
        return "idle";
    case PresenceDot::DoNotDisturb:
        return "do not disturb";
    case PresenceDot::Offline:
        return "offline";
    default:
        return {};
    }
}

} // namespace

QString ChatRow::spoken() const {
    // The requests row has no chat id. Its number counts requests and not messages, so it isn't
    // read out as unread.
    const QString count = chat.isEmpty() || unread == 0 ? QString() : QString("%1 unread").arg(unread);
    QStringList parts{count,
                      mentions > 0 ? "you were mentioned" : "",
                      line,
                      time,
                      spoken_presence(presence),
                      muted ? "muted" : ""};
    if (talking > 0)
        parts += QString("%1 in the voice channel").arg(talking);
    // Drops the parts that don't apply, which would otherwise leave stray commas. A muted chat
    // with two unread messages and nothing else to say becomes "2 unread, muted".
    parts.removeAll({});
    return parts.join(", ");
}

ChatRows::ChatRows(AppModel& app) : m_app(&app) {
    m_pause.setSingleShot(true);
    m_pause.setInterval(std::chrono::milliseconds(200));
    connect(&m_pause, &QTimer::timeout, this, [this] {
        // Calling read_chats starts the pause again, so a steady stream of changes leads to one
        // rebuild about every 200 ms. The flag is cleared first, and without it the last change of
        // a burst would never be shown.
        if (std::exchange(m_outdated, false))
            read_chats();
    });
    connect(&app, &AppModel::chatsChanged, this, &ChatRows::read_chats);
    connect(&app, &AppModel::minutePassed, this, &ChatRows::read_all);
    connect(&app, &AppModel::contactsChanged, this, &ChatRows::read_all);
    connect(&app, &AppModel::presenceChanged, this, [this](const QString& account) {
        read_if([id = account.toStdString()](const ChatEntry& chat) { return chat.peer == id; });
    });
    connect(&app, &AppModel::typingChanged, this, [this](const QString& changed) {
        read_if([id = changed.toStdString()](const ChatEntry& chat) { return chat.id == id; });
    });
    app.follow(this, [this](const events::VoiceChannelChanged& channel) {
        read_if([&](const ChatEntry& chat) { return chat.id == channel.conversation; });
    });
    // The first rebuild doesn't start the pause, so a chat change right after it is shown at once.
    read_all();
}

/// Shows the first change at once and combines those that follow within a moment. When thousands of messages
/// arrive, updating the rows for each one would keep the window busy.
void ChatRows::read_chats() {
    if (m_pause.isActive()) {
        m_outdated = true;
        return;
    }
    m_pause.start();
    read_all();
}

// Rebuilds the list in two passes over the same chats, ordinary ones first, which keeps the
// model's order within each section. For chats A, S and B, where S is secret, the rows are A under
// "Chats", then B, then S under "Secret chats".
void ChatRows::read_all() {
    std::vector<ChatRow> shown;
    if (!m_app->requests().empty() || !m_app->invites().empty() || !m_app->pending().empty())
        shown.push_back(requests_row());
    const auto& chats = m_app->chats();
    const bool has_secret = std::ranges::any_of(chats, is_secret);
    for (const bool secret : {false, true}) {
        // Without secret chats there is a single section, which needs no heading.
        QString heading = !has_secret ? "" : secret ? "Secret chats" : "Chats";
        for (const ChatEntry& chat : chats) {
            if (is_secret(chat) != secret)
                continue;
            shown.push_back(row_of(chat));
            // Hands the heading to the section's first row and leaves it empty for the rows after
            // it.
            shown.back().heading = std::exchange(heading, {});
        }
    }
    show(std::move(shown));
}

// Updates rows in place, without adding, removing or moving any. Changes that affect the order or
// the set of rows have to go through read_all.
void ChatRows::read_if(const std::function<bool(const ChatEntry&)>& changed) {
    for (const ChatEntry& chat : m_app->chats() | std::views::filter(changed)) {
        ChatRow row = row_of(chat);
        const auto shown = std::ranges::find(rows(), row.chat, &ChatRow::chat);
        // A chat can be in the model before it has a row, while read_chats is holding back a
        // rebuild. That rebuild will add it.
        if (shown == rows().end())
            continue;
        // row_of leaves the heading empty, so without this the section would lose its heading when
        // its first row changes.
        row.heading = shown->heading;
        set(shown - rows().begin(), std::move(row));
    }
}

ChatRow ChatRows::requests_row() const {
    ChatRow row;
    row.title = "Requests";
    row.line = summary_of(m_app->requests(), m_app->invites(), m_app->pending().size());
    // Counts what waits for the user's answer. Requests the user has sent are left out.
    row.unread = static_cast<int>(m_app->requests().size() + m_app->invites().size());
    return row;
}

ChatRow ChatRows::row_of(const ChatEntry& chat) const {
    ChatRow row;
    row.chat = QString::fromStdString(chat.id);
    row.title = one_line(chat.title);
    row.line = typing_line(m_app->messenger(), chat);
    if (row.line.isEmpty())
        row.line = one_line(chat.preview.value_or(""));
    row.time = locale::time_label(chat.last_ts);
    // Chats without a peer, such as groups, take their own id.
    row.identity = QString::fromStdString(chat.peer.value_or(chat.id));
    row.unread = m_app->unread_in(chat);
    // The mentions never exceed the unread messages: with 2 unread and 5 mentions the row shows 2,
    // and with none unread it shows 0.
    row.mentions = std::min(row.unread, static_cast<int>(chat.mentions));
    row.muted = chat.muted;
    row.secret = is_secret(chat);
    if (chat.peer) {
        row.presence = m_app->presence_of(*chat.peer);
        row.emoji = m_app->emoji_of(*chat.peer);
    }
    if (chat.kind == ChatKind::Group) {
        const auto channel = views::voice_channel(m_app->messenger(), chat.id);
        // The user is added to the channel's members: two members and the user make 3.
        row.talking = static_cast<int>(channel.members.size()) + (channel.joined ? 1 : 0);
    }
    if (chat.kind == ChatKind::Direct)
        row.contact = QString::fromStdString(chat.peer.value_or(""));
    return row;
}

} // namespace velmo
