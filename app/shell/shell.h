#pragma once
#include "app/home/alerts.h"
#include "platform/key_wrapper.h"
#include "store/store_error.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace velmo {

/// The main window's inside: it opens the account and shows its home.
class Shell : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program makes it")
    /// None until the account is open.
    Q_PROPERTY(Home* home READ home NOTIFY homeChanged)

public:
    struct Place {
        std::filesystem::path folder; ///< with the account's data
        std::string server;           ///< the full WebSocket address
        bool scripted = false;        ///< a script works the window, whether or not it is in front
    };
    Shell(Place place, Settings& settings, std::shared_ptr<KeyWrapper> keys = desktop_key_wrapper());
    ~Shell() override;

    /// Opens the account, or makes a new one in an empty folder, and then shows its home. It may take as long
    /// as the user needs to unlock their keyring, and the window works meanwhile.
    void open();

    Home* home() const { return m_home.get(); }

Q_SIGNALS:
    void homeChanged();
    /// The user followed a notification: the window should come forward.
    void wanted(const QByteArray& activation_token);
    /// A notification was shown, for a chat or for "requests".
    void notified(const QString& place, const QString& title, const QString& body);
    /// The account didn't open. The log says why; so does the error, if the store was to blame.
    void failed(const std::optional<velmo::StoreError>& error);

private:
    void forget_old_settings();
    void show_home(std::unique_ptr<Messenger> messenger);

    Place m_place;
    Settings* m_settings;
    std::shared_ptr<KeyWrapper> m_keys;
    std::unique_ptr<AppModel> m_app;
    std::unique_ptr<Home> m_home;
    Notifications m_notifications;
    std::unique_ptr<Alerts> m_alerts;
};

} // namespace velmo
