#pragma once
#include "app/settings/new_version.h"
#include "app/settings/settings.h"

#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Checks for newer versions of velmo and tells the user about them. It never downloads or runs anything:
/// "Download" opens the browser.
class Updates : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program has it")
    /// The newer version, or empty if there is none.
    Q_PROPERTY(QString version READ version NOTIFY changed)
    /// The user hasn't dismissed the notice about this version.
    Q_PROPERTY(bool isNews READ is_news NOTIFY changed)
    /// The result of the last check that the user asked for, in one line. May be empty.
    Q_PROPERTY(QString status READ status NOTIFY changed)

public:
    /// `address` is where the document that names the newest version is. Without it, velmo never checks for
    /// updates.
    Updates(Settings& settings, std::optional<std::string> address, bool scripted);

    QString version() const { return m_found ? QString::fromStdString(m_found->version) : QString(); }
    bool is_news() const { return m_found && m_settings->prefs().dismissed_update != m_found->version; }
    const QString& status() const { return m_status; }

    /// Checks now, and then twice a day.
    void look_regularly();

    Q_INVOKABLE void check();
    Q_INVOKABLE void forgetStatus();
    Q_INVOKABLE void download();
    Q_INVOKABLE void dismiss();

Q_SIGNALS:
    void changed();

private:
    using Finding = std::expected<NewVersion, std::string>;
    void find(std::function<void(const Finding&)> then);
    void look();
    void set(std::optional<NewVersion> found);
    void finish_check(const std::string& word, const QString& status);

    Settings* m_settings;
    std::optional<std::string> m_address;
    bool m_scripted;
    std::optional<NewVersion> m_found;
    QString m_status;
    bool m_checking = false;
    QTimer m_next;
};

} // namespace velmo
