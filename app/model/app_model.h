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

/// What opening an account gives.
struct OpenedAccount {
    std::unique_ptr<Messenger> messenger;
    Drafts drafts{};
};

/// An open account as the window sees it. There is one for each account that is open, and it belongs to the
/// window's thread.
///
/// It follows the messenger's events, keeps the lists that several views show, and passes on what changed.
/// Its signals come after the event is stored: a view that gets one reads anew what it shows.
class AppModel : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the shell makes it when the account is open")
    /// The user's own.
    Q_PROPERTY(QString account READ account CONSTANT)
    /// It hides behind a PIN of its own: it never notifies, and saves no files by itself.
    Q_PROPERTY(bool secret READ is_secret CONSTANT)
    Q_PROPERTY(QString myName READ my_name NOTIFY myNameChanged)
    /// How the user's own avatar shows them: offline while the server can't be reached.
    Q_PROPERTY(int myPresence READ my_presence NOTIFY myStatusChanged)
    /// The state that the user has chosen.
    Q_PROPERTY(int myState READ my_state NOTIFY myStatusChanged)
    /// Emoji and text of the user's status; empty without any.
    Q_PROPERTY(QString myStatusLine READ my_status_line NOTIFY myStatusChanged)
    Q_PROPERTY(int link READ link NOTIFY linkChanged)
    Q_PROPERTY(bool diskFull READ disk_full NOTIFY diskFullChanged)

public:
    /// Of the link to the server.
    enum Link { Unreachable, Connecting, Connected };
    Q_ENUM(Link)

    /// Gets an account that the window has done with, together with the drafts in it.
    using Close = std::move_only_function<void(std::unique_ptr<Messenger>, Drafts)>;

    /// The folder holds the account's data.
    AppModel(OpenedAccount account, std::filesystem::path folder, Close close);
    ~AppModel() override;

    const std::filesystem::path& folder() const { return m_folder; }
    /// Received files go there until the program ends, whatever the account says.
    void fix_downloads(const std::filesystem::path& folder);
    bool downloads_fixed() const { return m_downloads_fixed; }
    /// Follows when the account has chosen another folder for received files.
    void watch_downloads();

    /// What the user does: see when_done() in app/model/window_thread.h for what follows.
    Messenger& messenger() { return *m_messenger; }

    QString account() const;
    bool is_secret() const { return m_messenger->profile() == Messenger::Profile::Secret; }
    const QString& my_name() const { return m_my_name; }
    /// As it is in force now.
    MyStatus my_status() const;
    PresenceDot::Presence my_presence() const;
    PresenceDot::Presence my_state() const;
    QString my_status_line() const;
    Link link() const { return m_link; }
    bool disk_full() const { return m_storage.full(); }

    bool in_call() const;
    /// Messages that nobody has read, without those of muted and secret chats.
    int unread() const;
    /// Those of one chat.
    int unread_in(const ChatEntry& chat) const;
    /// The chat in which the user reads what comes at once; empty without one. Nothing in it counts as
    /// unread, though it takes a moment until that is kept.
    void set_followed_chat(const QString& chat) { m_followed_chat = chat.toStdString(); }

    /// Every chat but the invitations, the latest first.
    const std::vector<ChatEntry>& chats() const { return m_chats; }
    /// One of them, or null.
    const ChatEntry* chat(std::string_view id) const;
    /// Who asked to become a contact, the newest first.
    const std::vector<Person>& requests() const { return m_requests; }
    /// Whom the user asked, the oldest first.
    const std::vector<Person>& pending() const { return m_pending; }
    /// The groups to which the user was invited, the newest first.
    const std::vector<GroupSummary>& invites() const { return m_invites; }
    bool is_invitation(std::string_view chat) const;
    /// How far a group has got with what was said without the user; null when nothing was heard of that.
    const events::SyncProgressChanged* sync_of(const std::string& group) const;

    /// What the user has written in a chat and not sent; empty without anything. A blank text isn't kept.
    QString draft(const QString& chat) const;
    void set_draft(const QString& chat, const QString& text);
    /// Lets the views put here what they hold: they go away.
    void put_away() { Q_EMIT leaving(); }

    /// How somebody's avatar shows them.
    PresenceDot::Presence presence_of(const AccountId& account) const;
    /// The emoji of somebody's status; empty without one, and while they are offline.
    QString emoji_of(const AccountId& account) const;
    /// Somebody's state and status in words; empty while they are offline or don't want to be seen.
    Q_INVOKABLE QString presenceLine(const QString& account) const;

    /// Shows others the user in that state: for some minutes, or until they change it.
    Q_INVOKABLE void setState(int state, int minutes = 0);
    Q_INVOKABLE void setMuted(const QString& chat, bool muted);

    /// Calls back for each event of one kind, after what it says is in the lists here, and while the receiver
    /// lives:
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
    /// Some chat came, went, or changed its place or what its row shows.
    void chatsChanged();
    void chatRemoved(const QString& chat);
    /// Somebody's contact or request changed.
    void contactsChanged(const QString& account);
    /// Somebody came or went, or has another status.
    void presenceChanged(const QString& account);
    void typingChanged(const QString& chat);
    void syncChanged(const QString& group);
    /// Messages of a chat came, went or changed.
    void messagesChanged(const QString& chat);
    /// Events were lost: everything shown must be read anew.
    void refreshed();
    /// Somebody became a contact by a one-time link of the user's.
    void passRedeemed(const QString& account);
    /// Something worth a notification.
    void messageArrived(const velmo::events::MessageArrived& message);
    /// A minute has passed, by which times and statuses on screen may have run out.
    void minutePassed();

private:
    void take_events();
    void take(const events::LinkState& event);
    void take(const events::Presence& event);
    void take(const events::ContactStatus& event);
    void take(const events::MyStatusChanged& event);
    void take(const events::ConversationChanged& event);
    void take(const events::ConversationRemoved& event);
    void take(const events::MessagesChanged& event);
    void take(const events::ContactsChanged& event);
    void take(const events::MyNameChanged& event);
    void take(const events::Typing& event);
    void take(const events::TypingStopped& event);
    void take(const events::MessageArrived& event);
    void take(const events::PassRedeemed& event);
    void take(const events::SyncProgressChanged& event);
    void take(const events::Refresh& event);
    /// Only those who follow() it need it.
    void take(const auto& /*event*/) {}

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

    /// What the events of one pass touched: each is read once, after the last of them. Notifications wait for
    /// that.
    std::set<std::string> m_changed_chats;
    std::set<AccountId> m_changed_people;
    bool m_chats_changed = false;
    bool m_invites_changed = false;
    std::vector<events::MessageArrived> m_arrived;
    std::filesystem::path m_folder;
    bool m_downloads_fixed = false;

    StorageWatch m_storage;
    QTimer m_minute;
    std::unique_ptr<Subscription> m_events; ///< the first to go: its bell calls this object
};

} // namespace velmo
