#pragma once
#include "app/settings/new_version.h"
#include "app/settings/settings.h"

#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Looks whether there is a newer velmo, and says so. It never loads or runs anything: "Download" opens the
/// browser.
class Updates : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program has it")
    /// The newer version. Empty without one.
    Q_PROPERTY(QString version READ version NOTIFY changed)
    /// The user hasn't been told of it, or hasn't closed that.
    Q_PROPERTY(bool isNews READ is_news NOTIFY changed)
    /// What became of the last check that the user asked for, in one line; may be empty.
    Q_PROPERTY(QString status READ status NOTIFY changed)

public:
    /// Without an address of the document that names the newest version, this copy doesn't look.
    Updates(Settings& settings, std::optional<std::string> address, bool scripted);

    QString version() const { return m_found ? QString::fromStdString(m_found->version) : QString(); }
    bool is_news() const { return m_found && m_settings->prefs().dismissed_update != m_found->version; }
    const QString& status() const { return m_status; }

    /// Looks now, and twice a day from then on.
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
