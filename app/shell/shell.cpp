#include "app/shell/shell.h"

#include "app/model/window_thread.h"
#include "core/log.h"
#include "store/vault.h"

#include <thread>

namespace velmo {
namespace {

constexpr auto component = "velmo::shell";

using Opened = std::expected<std::unique_ptr<Messenger>, std::optional<StoreError>>;

Opened open_account(const Shell::Place& place, KeyWrapper& keys) {
    auto store = Vault(place.folder, keys).open_account();
    if (!store) {
        log::error(component, "can't open the account: {}", store.error().text());
        return std::unexpected(store.error());
    }
    auto messenger = Messenger::open(std::move(*store), place.server);
    if (!messenger) {
        log::error(component, "can't open the account: {}", messenger.error().message());
        return std::unexpected(std::nullopt);
    }
    return std::move(*messenger);
}

} // namespace

Shell::Shell(Place place, Settings& settings, std::shared_ptr<KeyWrapper> keys)
    : m_place(std::move(place)), m_settings(&settings), m_keys(std::move(keys)) {}

Shell::~Shell() = default;

void Shell::open() {
    // Nobody waits for this thread: a keyring may ask its user for a long time, and velmo can end meanwhile.
    std::thread([shell = QPointer(this), place = m_place, keys = m_keys]() mutable {
        on_window_thread([shell = std::move(shell), opened = open_account(place, *keys)]() mutable {
            if (!shell)
                return;
            if (opened)
                shell->show_home(std::move(*opened));
            else
                Q_EMIT shell->failed(opened.error());
        });
    }).detach();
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
