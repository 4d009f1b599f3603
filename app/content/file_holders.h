#pragma once
#include "app/model/app_model.h"
#include "messenger/files.h"

#include <QQmlParserStatus>
#include <QVariantList>

namespace velmo {

/// A recipient of a file, and whether they have it.
struct FileHolder {
    Q_GADGET
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QString state MEMBER state)
    Q_PROPERTY(bool hasIt MEMBER has_it)

public:
    QString name;
    QString state;
    bool has_it = false;
};

/// Who has a file that the user sent. Follows the file while it is shown.
class FileHolders : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    /// The id of the file.
    Q_PROPERTY(QString file READ file WRITE set_file NOTIFY changed REQUIRED)
    /// Objects of FileHolder; people who are receiving it come first.
    Q_PROPERTY(QVariantList people READ people NOTIFY changed)
    /// How many of them have it, as text.
    Q_PROPERTY(QString summary READ summary NOTIFY changed)

public:
    FileHolders();

    const QString& file() const { return m_file; }
    void set_file(const QString& file);
    QVariantList people() const;
    QString summary() const;

Q_SIGNALS:
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override;
    void read();

    AppModel* m_app = nullptr;
    QString m_file;
    std::vector<FileRecipient> m_people;
    QTimer m_pause; ///< when it expires, somebody who was receiving it may have stopped
};

} // namespace velmo
