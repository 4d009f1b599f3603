#pragma once
#include <QObject>
#include <QUrl>
#include <QVariantMap>

Q_MOC_INCLUDE(<QDBusMessage>)
Q_MOC_INCLUDE(<QWindow>)

class QDBusMessage;
class QWindow;

namespace velmo {

/// The desktop's own dialog for files. There is one at a time, and it closes with this object.
class FileChooser : public QObject {
    Q_OBJECT

public:
    enum Kind { Files, File, Folder, NewFile };
    Q_ENUM(Kind)

    FileChooser() = default;
    ~FileChooser() override;
    FileChooser(const FileChooser&) = delete;
    FileChooser& operator=(const FileChooser&) = delete;

    /// The label is that of the button which ends the choice. A new file may have a name and a folder
    /// already.
    Q_INVOKABLE void ask(velmo::FileChooser::Kind kind, const QString& accept_label, QWindow* over,
                         const QUrl& suggestion = {});
    Q_INVOKABLE void close();

Q_SIGNALS:
    /// Never without any. Before a file is replaced, the desktop has asked the user.
    void chosen(const QList<QUrl>& files);
    /// This desktop has no such dialog.
    void missing();

private Q_SLOTS:
    void take_answer(uint outcome, const QVariantMap& results, const QDBusMessage& answer);

private:
    void forget_question();

    QString m_question; ///< the desktop's object for the open one
};

} // namespace velmo
