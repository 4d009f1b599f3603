#pragma once
#include "app/model/storage_watch.h"
#include "app/ui/presence_dot.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/groups.h"
#include "messenger/messenger.h"
#include "messenger/subscription.h"

#include <QObject>
#include <QString>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

namespace velmo {

/// The result of opening an account.
struct OpenedAccount {
    std::unique_ptr<Messenger> messenger;
    Drafts drafts{};
};

/// An open account as the window sees it. There is one for each open account, used on the window's thread.
///
/// Follows the messenger's events, maintains the lists that several views show, and reports changes. Signals
/// are emitted after the change has been stored, so a view that receives one should read its data again.
class AppModel : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the shell makes it when the account is open")
    /// The user's own account.
    Q_PROPERTY(QString account READ account CONSTANT)
    /// It is hidden behind its own PIN, so it never shows notifications or saves files by itself.
    Q_PROPERTY(bool secret READ is_secret CONSTANT)
    Q_PROPERTY(QString myName READ my_name NOTIFY myNameChanged)
    /// How the user's own avatar shows them: offline while the server can't be reached.
    Q_PROPERTY(int myPresence READ my_presence NOTIFY myStatusChanged)
    /// The state that the user has chosen.
    Q_PROPERTY(int myState READ my_state NOTIFY myStatusChanged)
    /// Emoji and text of the user's status; empty if there is none.
    Q_PROPERTY(QString myStatusLine READ my_status_line NOTIFY myStatusChanged)
    Q_PROPERTY(int link READ link NOTIFY linkChanged)
    Q_PROPERTY(bool diskFull READ disk_full NOTIFY diskFullChanged)

public:
    /// The state of the link to the server.
    enum Link { Unreachable, Connecting, Connected };
    Q_ENUM(Link)

    /// Receives an account that the window has finished with, together with its drafts.
    using Close = std::move_only_function<void(std::unique_ptr<Messenger>, Drafts)>;

    /// `folder` contains the account's data.
    AppModel(OpenedAccount account, std::filesystem::path folder, Close close);
    ~AppModel() override;

    const std::filesystem::path& folder() const { return m_folder; }
    /// Received files are saved there until the program ends, overriding the account's setting.
    void fix_downloads(const std::filesystem::path& folder);
    bool downloads_fixed() const { return m_downloads_fixed; }
    /// Follows the account's folder for received files.
    void watch_downloads();

    /// For the user's actions: see when_done() in app/model/window_thread.h for handling their results.
    Messenger& messenger() { return *m_messenger; }

    QString account() const;
    bool is_secret() const { return m_messenger->profile() == Messenger::Profile::Secret; }
    const QString& my_name() const { return m_my_name; }
    /// The status in effect now.
    MyStatus my_status() const;
    PresenceDot::Presence my_presence() const;
    PresenceDot::Presence my_state() const;
    QString my_status_line() const;
    Link link() const { return m_link; }
    bool disk_full() const { return m_storage.full(); }

    bool in_call() const;
    /// The number of unread messages, without muted and secret chats.
    int unread() const;
    /// Those of one chat.
    int unread_in(const ChatEntry& chat) const;
    /// Sets the chat in which the user immediately reads what arrives; empty if there is none. Nothing in it
    /// counts as unread, although storing that takes a moment.
    void set_followed_chat(const QString& chat) { m_followed_chat = chat.toStdString(); }

    /// All chats except invitations, with the latest first.
    const std::vector<ChatEntry>& chats() const { return m_chats; }
    /// One of them, or null.
    const ChatEntry* chat(std::string_view id) const;
    /// People who sent a contact request, with the newest first.
    const std::vector<Person>& requests() const { return m_requests; }
    /// People to whom the user sent a request, with the oldest first.
    const std::vector<Person>& pending() const { return m_pending; }
    /// The groups to which the user was invited, the newest first.
    const std::vector<GroupSummary>& invites() const { return m_invites; }
    bool is_invitation(std::string_view chat) const;
    /// The progress of fetching a group's history; null if nothing is known about it.
    const events::SyncProgressChanged* sync_of(const std::string& group) const;

    /// The unsent text in a chat; empty if there is none. Blank texts aren't kept.
    QString draft(const QString& chat) const;
    void set_draft(const QString& chat, const QString& text);
    /// Lets the views store what they hold here, because they are about to be destroyed.
    void put_away() { Q_EMIT leaving(); }

    /// How somebody's avatar shows their presence.
    PresenceDot::Presence presence_of(const AccountId& account) const;
    /// The emoji of somebody's status; empty if there is none or they are offline.
    QString emoji_of(const AccountId& account) const;
    /// Somebody's state and status as text; empty while they are offline or don't want to be seen.
    Q_INVOKABLE QString presenceLine(const QString& account) const;

    /// Shows the user in this state to others, for some minutes or until they change it.
    Q_INVOKABLE void setState(int state, int minutes = 0);
    Q_INVOKABLE void setMuted(const QString& chat, bool muted);

    /// Calls back for each event of one type, after the lists here have been updated, as long as the receiver
    /// exists:
    ///
    ///     app.follow(this, [this](const events::FileProgress& progress) { ... });
    template <class Event, class Receiver, class Result>
    void follow(const QObject* receiver, Result (Receiver::*take)(const Event&) const, Receiver callback) {
        connect(this, &AppModel::happened, receiver, [take, callback](const velmo::Event& event) {
            if (const auto* wanted = std::get_if<Event>(&event))
                (callback.*take)(*wanted);
        });
    }
    template <class Callback> void follow(const QObject* receiver, Callback callback) {
        follow(receiver, &Callback::operator(), std::move(callback));
    }

Q_SIGNALS:
    void leaving();
    /// Every event, in order.
    void happened(const velmo::Event& event);
    void myNameChanged();
    void myStatusChanged();
    void linkChanged();
    void diskFullChanged();
    /// A chat was added or removed, or its position or displayed content changed.
    void chatsChanged();
    void chatRemoved(const QString& chat);
    /// Somebody's contact or request changed.
    void contactsChanged(const QString& account);
    /// Somebody's presence or status changed.
    void presenceChanged(const QString& account);
    void typingChanged(const QString& chat);
    void syncChanged(const QString& group);
    /// Messages of a chat were added, removed or changed.
    void messagesChanged(const QString& chat);
    /// Events were lost, so everything on display must be read again.
    void refreshed();
    /// Somebody became a contact through one of the user's one-time links.
    void passRedeemed(const QString& account);
    /// Something worth a notification.
    void messageArrived(const velmo::events::MessageArrived& message);
    /// A minute has passed, so displayed times and statuses may be outdated.
    void minutePassed();

private:
    void take_events();
    void on(const events::LinkState& event);
    void on(const events::Presence& event);
    void on(const events::ContactStatus& event);
    void on(const events::MyStatusChanged& event);
    void on(const events::ConversationChanged& event);
    void on(const events::ConversationRemoved& event);
    void on(const events::MessagesChanged& event);
    void on(const events::ContactsChanged& event);
    void on(const events::MyNameChanged& event);
    void on(const events::Typing& event);
    void on(const events::TypingStopped& event);
    void on(const events::MessageArrived& event);
    void on(const events::PassRedeemed& event);
    void on(const events::SyncProgressChanged& event);
    void on(const events::Refresh& event);
    /// Only those who follow() it need it.
    void on(const auto& /*event*/) {}

    void read_everything();
    void read_chats();
    void read_chat(const std::string& id);
    void read_people();
    void read_invites();
    void read_changes();

    std::unique_ptr<Messenger> m_messenger;
    Close m_close;
    Drafts m_drafts;
    QString m_my_name;
    MyStatus m_my_status;
    Link m_link = Unreachable;
    std::vector<ChatEntry> m_chats;
    std::string m_followed_chat;
    std::vector<Person> m_requests;
    std::vector<Person> m_pending;
    std::vector<GroupSummary> m_invites;
    std::map<std::string, events::SyncProgressChanged> m_syncs; ///< by group

    /// What the current batch of events affected: each item is read once, after the last event. Notifications
    /// wait for that.
    std::set<std::string> m_changed_chats;
    std::set<AccountId> m_changed_people;
    bool m_chats_changed = false;
    bool m_invites_changed = false;
    std::vector<events::MessageArrived> m_arrived;
    std::filesystem::path m_folder;
    bool m_downloads_fixed = false;

    StorageWatch m_storage;
    QTimer m_minute;
    /// Declared last, so that it is destroyed first: its bell calls this object.
    std::unique_ptr<Subscription> m_events;
};

} // namespace velmo
