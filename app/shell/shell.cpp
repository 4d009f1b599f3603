#include "app/shell/shell.h"

#include "app/model/window_thread.h"
#include "app/settings/settings.h"
#include "app/settings/takeover.h"
#include "core/log.h"
#include "store/vault.h"

#include <thread>

namespace velmo {
namespace {

constexpr auto component = "velmo::shell";

struct Opened {
    std::unique_ptr<Messenger> messenger;
    bool has_old_settings; ///< those that desktop.json held
};
using Opening = std::expected<Opened, std::optional<StoreError>>;

Opening open_account(const Shell::Place& place, const Prefs& prefs, KeyWrapper& keys) {
    auto store = Vault(place.folder, keys).open_account();
    if (!store) {
        log::error(component, "can't open the account: {}", store.error().text());
        return std::unexpected(store.error());
    }
    const bool has_old_settings = prefs::move_into_account(prefs, **store);
    auto messenger = Messenger::open(std::move(*store), place.server);
    if (!messenger) {
        log::error(component, "can't open the account: {}", messenger.error().message());
        return std::unexpected(std::nullopt);
    }
    return Opened{std::move(*messenger), has_old_settings};
}

} // namespace

Shell::Shell(Place place, Settings& settings, std::shared_ptr<KeyWrapper> keys)
    : m_place(std::move(place)), m_settings(&settings), m_keys(std::move(keys)) {}

Shell::~Shell() = default;

void Shell::open() {
    // Nobody waits for this thread: a keyring may ask its user for a long time, and velmo can end meanwhile.
    std::thread([shell = QPointer(this), place = m_place, prefs = m_settings->prefs(),
                 keys = m_keys]() mutable {
        on_window_thread([shell = std::move(shell), opening = open_account(place, prefs, *keys)]() mutable {
            if (!shell)
                return;
            if (!opening) {
                Q_EMIT shell->failed(opening.error());
                return;
            }
            if (opening->has_old_settings)
                shell->forget_old_settings();
            shell->show_home(std::move(opening->messenger));
        });
    }).detach();
}

/// The account has them.
void Shell::forget_old_settings() {
    const Prefs& prefs = m_settings->prefs();
    if (!prefs.auto_lock && !prefs.last_call_link)
        return;
    m_settings->change([](Prefs& kept) {
        kept.auto_lock.reset();
        kept.last_call_link.reset();
    });
}

void Shell::show_home(std::unique_ptr<Messenger> messenger) {
    m_app = std::make_unique<AppModel>(std::move(messenger), m_place.folder);
    // A new account connects once it has a name.
    if (!m_app->my_name().isEmpty())
        m_app->messenger().start();
    m_home = std::make_unique<Home>(*m_app, *m_settings, m_place.scripted);
    m_alerts = std::make_unique<Alerts>(*m_home, m_notifications);
    connect(m_alerts.get(), &Alerts::followed, this, &Shell::wanted);
    connect(m_alerts.get(), &Alerts::shown, this, &Shell::notified);
    Q_EMIT homeChanged();
}

} // namespace velmo
