#pragma once
#include "app/home/alerts.h"
#include "app/lock/lock.h"
#include "app/lock/lock_screen.h"
#include "app/settings/this_pc.h"
#include "app/settings/updates.h"
#include "app/shell/account_deletion.h"
#include "app/shell/opening.h"
#include "platform/key_wrapper.h"

#include <memory>
#include <optional>

namespace velmo {

/// The main window's inside: it opens the account and shows its home, or the lock screen before it. Behind
/// the same lock screen a second, secret account may open beside the main one.
class Shell : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program makes it")
    /// That of the account on show. None until one is open, and while velmo is locked.
    Q_PROPERTY(Home* home READ home NOTIFY viewChanged)
    /// None unless velmo is locked.
    Q_PROPERTY(LockScreen* lockScreen READ lock_screen NOTIFY viewChanged)

public:
    struct Place : opening::Place {
        bool scripted = false;                   ///< a script works the window, whether or not it is in front
        std::optional<std::string> update_url{}; ///< of the document that names the newest version
    };
    Shell(Place place, Settings& settings, std::shared_ptr<KeyWrapper> keys = desktop_key_wrapper());
    ~Shell() override;

    /// Runs a job of the locksmith once the accounts that were open until now are closed.
    template <class Work, class Then> void when_closed(Work work, Then then) {
        // They end when their views have gone, and only then come to the locksmith.
        QMetaObject::invokeMethod(
            this,
            [this, work = std::move(work), then = std::move(then)]() mutable {
                m_locksmith->run(this, std::move(work), std::move(then));
            },
            Qt::QueuedConnection);
    }

    /// Shows the lock screen of an account with a PIN. Else opens the account, or makes a new one in an empty
    /// folder, and then shows its home. That may take as long as the user needs to unlock their keyring, and
    /// the window works meanwhile.
    void open();
    /// Closes what is open and shows the lock screen. Without a PIN nothing happens.
    void lock();
    /// Puts the other account on show, if it is open.
    void show_account(bool secret);
    /// In the main account.
    void toggle_do_not_disturb();
    /// The desktop's own lock screen is before this window, or the PC sleeps.
    void set_away(bool away);

    Home* home() const { return shown().home.get(); }
    Home* main_home() const { return m_main.home.get(); }
    Home* secret_home() const { return m_secret.home.get(); }
    LockScreen* lock_screen() const { return m_lock_screen.get(); }
    bool in_call() const;
    /// Somebody calls the user.
    bool rings() const;
    Lock& locks() { return m_lock; }
    ThisPc& pc() { return m_pc; }

Q_SIGNALS:
    /// Another home or lock screen is shown.
    void viewChanged();
    /// What the tray shows may have changed.
    void stateChanged();
    void ringingChanged();
    /// A call begins or ends.
    void callChanged();
    /// The user followed a notification: the window should come forward.
    void wanted(const QByteArray& activation_token);
    /// A notification was shown, for a chat or for "requests".
    void notified(const QString& place, const QString& title, const QString& body);
    /// One was shown of a file that was saved.
    void notified_of_file(const QString& chat, const QString& title, const QString& body);
    /// A file couldn't be sent, received or saved. The reason is a word.
    void file_failed(const std::string& reason);
    /// The account didn't open. The log says why; so does the error, if the store was to blame. An account
    /// behind a lock screen leaves that as it is.
    void failed(const std::optional<velmo::StoreError>& error);

private:
    /// What goes once the secret account is closed.
    struct SecretBelongings {
        SecretBelongings(std::shared_ptr<log::Silence> silence, std::filesystem::path folder)
            : silence(std::move(silence)), settings(std::move(folder)) {}
        std::shared_ptr<log::Silence> silence;
        Settings settings;
    };
    struct Account {
        std::unique_ptr<AppModel> app;
        std::unique_ptr<Home> home;
    };

    const Account& shown() const { return m_secret_shown ? m_secret : m_main; }
    void show_lock_screen(bool watched);
    void unlock(const UnlockedKeys& keys);
    void take(opening::Accounts opened);
    Account make_account(OpenedAccount opened, const std::filesystem::path& folder, Settings& settings,
                         std::shared_ptr<SecretBelongings> belongings = {});
    void put_away();
    void delete_accounts();
    void begin_anew();
    void retire(Account account);
    void forget_old_settings();
    void tell_view();

    Place m_place;
    Settings* m_settings;
    /// Accounts that are still ending have it too.
    std::shared_ptr<Locksmith> m_locksmith;
    Lock m_lock;
    ThisPc m_pc;
    Updates m_updates;
    AccountDeletion m_deletion;
    Account m_main;
    Account m_secret;
    bool m_secret_shown = false;
    bool m_away = false;
    std::unique_ptr<LockScreen> m_lock_screen;
    Notifications m_notifications;
    std::unique_ptr<Alerts> m_alerts;
};

} // namespace velmo
