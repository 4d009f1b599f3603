#pragma once
#include "app/model/app_model.h"

#include <QQmlParserStatus>
#include <QUrl>

namespace velmo {

/// The account's choice whether received files are saved, and in which folder.
class Storage : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(bool savesFiles MEMBER m_saves_files NOTIFY changed)
    Q_PROPERTY(QString folder READ folder NOTIFY changed)
    /// The folder is the user's downloads folder.
    Q_PROPERTY(bool isUsualFolder READ is_usual_folder NOTIFY changed)
    /// The folder was set when the program started, and can't be changed during this run.
    Q_PROPERTY(bool isFixed READ is_fixed NOTIFY changed)

public:
    using QObject::QObject;

    QString folder() const { return QString::fromStdString(m_folder.native()); }
    bool is_usual_folder() const;
    bool is_fixed() const { return m_app && m_app->downloads_fixed(); }

    Q_INVOKABLE void saveFiles(bool on);
    Q_INVOKABLE void chooseFolder(const QUrl& folder);
    Q_INVOKABLE void takeUsualFolder() { choose({}); }

Q_SIGNALS:
    void changed();
    /// The account couldn't save the change.
    void failed();

private:
    void classBegin() override {}
    void componentComplete() override { read(); }
    void read();
    void choose(std::optional<std::filesystem::path> folder);

    AppModel* m_app = nullptr;
    bool m_saves_files = true;
    std::filesystem::path m_folder;
};

} // namespace velmo
