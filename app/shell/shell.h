#pragma once
#include "app/home/alerts.h"
#include "app/lock/lock.h"
#include "app/lock/lock_screen.h"
#include "app/settings/this_pc.h"
#include "app/settings/updates.h"
#include "app/shell/account_deletion.h"
#include "app/shell/account_opening.h"
#include "platform/key_wrapper.h"

#include <memory>
#include <optional>

namespace velmo {

/// The content of the main window. Opens the account and shows its home, or the lock screen before that. The
/// same lock screen can also open a second, secret account beside the main one.
class Shell : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program makes it")
    /// The home of the account on show. Null until an account is open, and while velmo is locked.
    Q_PROPERTY(Home* home READ home NOTIFY viewChanged)
    /// Null unless velmo is locked.
    Q_PROPERTY(LockScreen* lockScreen READ lock_screen NOTIFY viewChanged)
    /// Whether the keyring has given the key of the account that is being opened.
    Q_PROPERTY(bool hasKey READ has_key NOTIFY hasKeyChanged)

public:
    struct Place : opening::Place {
        bool scripted = false;                   ///< a script controls the window, even if it isn't in front
        std::optional<std::string> update_url{}; ///< where the document that names the newest version is
    };
    Shell(Place place, Settings& settings, std::shared_ptr<KeyWrapper> keys = desktop_key_wrapper());
    ~Shell() override;

    /// Runs a job of the locksmith after the accounts that are closing now are closed.
    template <class Work, class Then> void when_closed(Work work, Then then) {
        // Closing accounts reach the locksmith only after their views are gone, so this job has to queue
        // behind them.
        QMetaObject::invokeMethod(
            this,
            [this, work = std::move(work), then = std::move(then)]() mutable {
                m_locksmith->run(this, std::move(work), std::move(then));
            },
            Qt::QueuedConnection);
    }

    /// Opens the account, or creates one in an empty folder, and shows its home. If the account has a PIN,
    /// shows the lock screen instead. This may wait until the user has unlocked their keyring; the window
    /// stays responsive meanwhile.
    void open();
    /// Closes the open accounts and shows the lock screen. Does nothing without a PIN.
    void lock();
    /// Switches between the main and the secret account, if both are open.
    void show_account(bool secret);
    /// Switches Do Not Disturb on or off in the main account.
    void toggle_do_not_disturb();
    /// `away` means that the desktop's own lock screen covers this window, or that the PC sleeps.
    void set_away(bool away);

    Home* home() const { return shown().home.get(); }
    Home* main_home() const { return m_main.home.get(); }
    Home* secret_home() const { return m_secret.home.get(); }
    LockScreen* lock_screen() const { return m_lock_screen.get(); }
    bool has_key() const { return m_has_key; }
    bool in_call() const;
    /// Whether an incoming call is ringing.
    bool rings() const;
    Lock& locks() { return m_lock; }
    ThisPc& pc() { return m_pc; }

Q_SIGNALS:
    /// A different home or lock screen is shown.
    void viewChanged();
    void hasKeyChanged();
    /// What the tray shows may have changed.
    void stateChanged();
    void ringingChanged();
    /// A call begins or ends.
    void callChanged();
    /// The user clicked a notification, so the window should come forward.
    void wanted(const QByteArray& activation_token);
    /// A notification was shown. `place` is a chat or "requests".
    void notified(const QString& place, const QString& title, const QString& body);
    /// A notification about a saved file was shown.
    void notified_of_file(const QString& chat, const QString& title, const QString& body);
    /// A file couldn't be sent, received or saved. `reason` is a single word.
    void file_failed(const std::string& reason);
    /// The account couldn't be opened. The log says why; `error` is set if the store was the cause. If the
    /// lock screen is shown, it stays.
    void failed(const std::optional<velmo::StoreError>& error);

private:
    /// Lives until the secret account is closed.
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
    void set_has_key(bool has_key);
    void on_opened(opening::Accounts opened);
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
    /// Shared with accounts that are still closing.
    std::shared_ptr<Locksmith> m_locksmith;
    Lock m_lock;
    ThisPc m_pc;
    Updates m_updates;
    AccountDeletion m_deletion;
    Account m_main;
    Account m_secret;
    bool m_secret_shown = false;
    bool m_away = false;
    bool m_has_key = false;
    std::unique_ptr<LockScreen> m_lock_screen;
    Notifications m_notifications;
    std::unique_ptr<Alerts> m_alerts;
};

} // namespace velmo
