#include "app/shell/shell.h"

#include "app/calls/calls.h"
#include "app/files/folder_packer.h"
#include "app/model/report.h"
#include "app/settings/settings.h"
#include "app/shell/messenger_desktop.h"
#include "core/log.h"

#include <QCoreApplication>
#include <QFile>

namespace velmo {
namespace {

/// Deletes the object later, because QML may still be showing it.
void delete_soon(std::unique_ptr<QObject> object) {
    if (object)
        object.release()->deleteLater();
}

ProgramEntries program_entries() {
    QFile logo(":/logo.svg");
    logo.open(QFile::ReadOnly);
    const auto picture = logo.readAll();
    return {ProgramEntries::this_program(), Bytes(picture.begin(), picture.end())};
}

} // namespace

Shell::Shell(Place place, Settings& settings, std::shared_ptr<KeyWrapper> keys)
    : m_place(std::move(place)), m_settings(&settings),
      m_locksmith(std::make_shared<Locksmith>(m_place.folder, std::move(keys))),
      m_lock(*m_locksmith, m_place.scripted),
      m_pc(settings, m_place.folder, m_place.server, program_entries(), m_place.scripted),
      m_updates(settings, m_place.update_url, m_place.scripted) {
    m_place.desktop = std::make_shared<MessengerDesktop>();
    connect(&m_lock, &Lock::wanted, this, &Shell::lock);
    connect(&m_lock, &Lock::accountWanted, this, &Shell::show_account);
    connect(&m_lock, &Lock::changed, this, &Shell::stateChanged);
    connect(&m_lock, &Lock::deletionWanted, this, &Shell::delete_accounts);
    connect(&m_deletion, &AccountDeletion::failed, &m_lock, &Lock::noticed);
    connect(&m_deletion, &AccountDeletion::done, this, &Shell::begin_anew);
    connect(qApp, &QCoreApplication::aboutToQuit, this, &Shell::put_away);
    m_locksmith->run([place = m_place](Vault&) {
        FolderPacker::clear(place.folder);
        FolderPacker::clear(opening::secret_folder(place));
    });
}

Shell::~Shell() = default;

void Shell::open() {
    if (m_lock.has_pin()) {
        // Queued, so that callers always get the signals after `open()` has returned.
        QMetaObject::invokeMethod(this, [this] { show_lock_screen(false); }, Qt::QueuedConnection);
        return;
    }
    const auto take_key = [shell = QPointer(this)] {
        on_window_thread([shell] {
            if (shell)
                shell->set_has_key(true);
        });
    };
    m_locksmith->run(
        this,
        [place = m_place, prefs = m_settings->prefs(), take_key](Vault& vault) {
            return opening::open(vault, place, prefs, take_key);
        },
        [this](opening::Accounts opened) { on_opened(std::move(opened)); });
}

void Shell::show_lock_screen(bool watched) {
    m_lock_screen = std::make_unique<LockScreen>(*m_locksmith, watched, m_place.scripted);
    m_lock_screen->set_away(m_away);
    connect(m_lock_screen.get(), &LockScreen::unlocked, this, &Shell::unlock);
    connect(m_lock_screen.get(), &LockScreen::unneeded, this, [this] {
        if (m_lock_screen) // otherwise an account has opened meanwhile
            open();
    });
    tell_view();
}

void Shell::lock() {
    if (m_lock_screen || !m_lock.has_pin())
        return;
    const bool watched = home() && home()->watched();
    put_away();
    m_alerts.reset();
    m_secret_shown = false;
    auto main = std::exchange(m_main, {});
    auto secret = std::exchange(m_secret, {});
    show_lock_screen(watched);
    retire(std::move(secret));
    retire(std::move(main));
}

void Shell::delete_accounts() {
    std::vector<AppModel*> accounts;
    for (const auto* account : {&m_main, &m_secret})
        if (account->app)
            accounts.push_back(account->app.get());
    if (m_place.scripted)
        report({{"delete-account", static_cast<int>(accounts.size())}});
    m_deletion.begin(accounts);
}

/// Removes all account data from this PC, and creates a new account on the same server.
void Shell::begin_anew() {
    m_alerts.reset();
    m_secret_shown = false;
    auto main = std::exchange(m_main, {});
    auto secret = std::exchange(m_secret, {});
    tell_view();
    retire(std::move(secret));
    retire(std::move(main));
    m_settings->change([](Prefs& prefs) { prefs = {.server_host = prefs.server_host}; });
    when_closed(
        [place = m_place](Vault& vault) -> opening::Accounts {
            if (const auto wiped = vault.wipe(); !wiped) {
                log::error("velmo::shell", "wiping the account: {}", wiped.error().text());
                return {std::unexpected(wiped.error())};
            }
            return opening::open(vault, place, {});
        },
        [this](opening::Accounts opened) { on_opened(std::move(opened)); });
}

void Shell::put_away() {
    for (const auto* account : {&m_main, &m_secret})
        if (account->app)
            account->app->put_away();
}

/// An account ends only after its views are gone. Its files are free once the locksmith has closed them.
void Shell::retire(Account account) {
    delete_soon(std::move(account.home));
    delete_soon(std::move(account.app));
}

void Shell::unlock(const UnlockedKeys& keys) {
    m_locksmith->run(
        this,
        [keys, place = m_place, prefs = m_settings->prefs()](Vault&) {
            return opening::open(keys, place, prefs);
        },
        [this](opening::Accounts opened) { on_opened(std::move(opened)); });
}

void Shell::set_has_key(bool has_key) {
    m_has_key = has_key;
    Q_EMIT hasKeyChanged();
}

void Shell::on_opened(opening::Accounts opened) {
    set_has_key(false);
    if (!opened.main) {
        Q_EMIT failed(opened.main.error());
        return;
    }
    // The server had deleted the account, but the program ended before the data was removed from this PC.
    const bool is_left_over = views::is_deleted(*opened.main->account.messenger);
    if (opened.main->has_old_settings)
        forget_old_settings();
    m_main = make_account(std::move(opened.main->account), m_place.folder, *m_settings);
    m_alerts = std::make_unique<Alerts>(*m_main.home, m_notifications);
    connect(m_alerts.get(), &Alerts::followed, this, [this](const QByteArray& activation_token) {
        show_account(false);
        Q_EMIT wanted(activation_token);
    });
    connect(m_alerts.get(), &Alerts::shown, this, &Shell::notified);
    connect(m_alerts.get(), &Alerts::saved_file_shown, this, &Shell::notified_of_file);
    if (opened.secret) {
        const auto folder = opening::secret_folder(m_place);
        const auto belongings = std::make_shared<SecretBelongings>(std::move(opened.silence), folder);
        if (belongings->settings.prefs().last_chat) // the account has taken it over
            belongings->settings.change([](Prefs& kept) { kept.last_chat.reset(); });
        m_secret = make_account(std::move(*opened.secret), folder, belongings->settings, belongings);
        m_secret_shown = true;
    }
    auto lock_screen = std::move(m_lock_screen);
    if (is_left_over && !m_locksmith->vault().has_secret_account())
        begin_anew();
    else
        tell_view();
    delete_soon(std::move(lock_screen));
    if (!m_place.scripted || m_place.update_url)
        m_updates.look_regularly();
}

Shell::Account Shell::make_account(OpenedAccount opened, const std::filesystem::path& folder,
                                   Settings& settings, std::shared_ptr<SecretBelongings> belongings) {
    const bool is_main = !belongings;
    Account account;
    account.app = std::make_unique<AppModel>(
        std::move(opened), folder,
        [locksmith = m_locksmith, folder,
         belongings = std::move(belongings)](std::unique_ptr<Messenger> messenger, Drafts drafts) {
            locksmith->run_to_the_end([folder, belongings, messenger = std::move(messenger),
                                       drafts = std::move(drafts)](Vault&) mutable {
                opening::close(std::move(messenger), std::move(drafts));
                FolderPacker::clear(folder);
            });
        });
    if (is_main && m_place.downloads)
        account.app->fix_downloads(*m_place.downloads);
    account.app->follow(this, [this](const events::FileFailed& file) { Q_EMIT file_failed(file.reason); });
    // A new account connects once it has a name.
    if (!account.app->my_name().isEmpty())
        account.app->messenger().start();
    account.home = std::make_unique<Home>(*account.app, settings, Surroundings{m_lock, m_pc, m_updates});
    connect(account.home.get(), &Home::wanted, this, [this, is_main] { show_account(!is_main); });
    connect(account.home->calls(), &Calls::ringingChanged, this, &Shell::ringingChanged);
    connect(account.home->calls(), &Calls::callChanged, this, &Shell::callChanged);
    connect(account.app.get(), &AppModel::chatsChanged, this, &Shell::stateChanged);
    connect(account.app.get(), &AppModel::myStatusChanged, this, &Shell::stateChanged);
    return account;
}

void Shell::toggle_do_not_disturb() {
    if (!m_main.app)
        return;
    const bool on = m_main.app->my_status().state == StatusState::Dnd;
    m_main.app->setState(static_cast<int>(on ? StatusState::Online : StatusState::Dnd));
}

void Shell::set_away(bool away) {
    m_away = away;
    if (m_lock_screen)
        m_lock_screen->set_away(away);
}

bool Shell::in_call() const {
    return (m_main.app && m_main.app->in_call()) || (m_secret.app && m_secret.app->in_call());
}

bool Shell::rings() const {
    return (m_main.home && m_main.home->calls()->rings()) ||
           (m_secret.home && m_secret.home->calls()->rings());
}

/// Removes settings that the account has taken over.
void Shell::forget_old_settings() {
    const Prefs& prefs = m_settings->prefs();
    const bool keeps_downloads = !prefs.downloads || m_place.downloads;
    if (!prefs.auto_lock && !prefs.last_call_link && !prefs.last_chat && keeps_downloads)
        return;
    m_settings->change([](Prefs& kept) {
        kept.auto_lock.reset();
        kept.last_call_link.reset();
        kept.last_chat.reset();
        kept.downloads.reset();
    });
}

void Shell::show_account(bool secret) {
    if (!m_secret.home || secret == m_secret_shown)
        return;
    shown().app->put_away();
    m_secret_shown = secret;
    tell_view();
}

void Shell::tell_view() {
    for (const auto* account : {&m_main, &m_secret})
        if (account->home)
            account->home->set_shown(account == &shown());
    if (m_main.home && m_secret.home) {
        m_main.home->set_other(m_secret.home.get());
        m_secret.home->set_other(m_main.home.get());
    }
    m_lock.set_accounts(m_main.app.get(), m_secret.home != nullptr, m_secret_shown);
    Q_EMIT viewChanged();
}

} // namespace velmo
