#pragma once
#include "app/content/chat_file.h"
#include "app/content/transfer_progress.h"

#include <QVariant>

namespace velmo {

/// Circumstances other than the file itself that affect how it is described.
struct FileSituation {
    bool in_group = false;
    bool sender_is_online = false;
    bool drive_is_full = false;
    double fraction = 0; ///< the fraction that was sent or fetched, if known
};

/// The line below a file's name: its progress and its size.
QString status_line(const ChatFile& file, const FileSituation& situation);
/// What the user can do about a file that isn't here; empty if there is nothing.
QString fetch_hint(const ChatFile& file, const FileSituation& situation);

/// The state of a message's file as text that updates itself:
///
///     FileStatus { app: home.app; file: item.file }
class FileStatus : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    /// A ChatFile.
    Q_PROPERTY(QVariant file READ file WRITE set_file NOTIFY changed REQUIRED)
    Q_PROPERTY(double fraction READ fraction NOTIFY changed)
    Q_PROPERTY(QString line READ line NOTIFY changed)
    Q_PROPERTY(QString hint READ hint NOTIFY changed)

public:
    QVariant file() const { return QVariant::fromValue(m_file); }
    void set_file(const QVariant& file);
    double fraction() const { return m_transfer.fraction(); }
    QString line() const;
    QString hint() const;

Q_SIGNALS:
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override;
    void recall_progress();
    FileSituation situation() const;

    AppModel* m_app = nullptr;
    ChatFile m_file;
    TransferProgress m_transfer;
};

} // namespace velmo
