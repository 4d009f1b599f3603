#pragma once
#include "platform/file_io.h"
#include "store/store_error.h"

#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

#include <filesystem>
#include <optional>

namespace velmo {

/// Explains to the user why the program can't start.
struct Trouble {
    QString title;
    QString text; ///< what happened and what to do about it
    std::filesystem::path folder;
};

/// Explains why the data folder can't be used.
Trouble folder_trouble(const FileError& error, const std::filesystem::path& folder);

/// Explains why the account in the folder doesn't open. Without a store error, the text says that its data
/// may be damaged.
Trouble account_trouble(const std::optional<StoreError>& error, const std::filesystem::path& folder);

/// Makes a Trouble available to TroubleWindow.
class TroubleView : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program makes it")
    Q_PROPERTY(QString title READ title CONSTANT)
    Q_PROPERTY(QString text READ text CONSTANT)
    Q_PROPERTY(QString folder READ folder CONSTANT)

public:
    explicit TroubleView(Trouble trouble) : m_trouble(std::move(trouble)) {}

    const QString& title() const { return m_trouble.title; }
    const QString& text() const { return m_trouble.text; }
    QString folder() const { return QString::fromStdString(m_trouble.folder.native()); }

    /// Opens the folder in the file manager.
    Q_INVOKABLE void showFolder() const;
    Q_INVOKABLE void quit() const;

private:
    Trouble m_trouble;
};

} // namespace velmo
