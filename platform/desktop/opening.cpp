#include "platform/desktop/opening.h"

#include "platform/desktop/bus_call.h"

#include <QCoreApplication>
#include <QDesktopServices>
#include <QUrl>

namespace velmo {

namespace fs = std::filesystem;

namespace {

constexpr auto file_manager = "org.freedesktop.FileManager1";

QUrl url_of(const fs::path& path) { return QUrl::fromLocalFile(QString::fromStdString(path.native())); }

} // namespace

bool open_link(const QUrl& link) {
    const bool known = link.scheme() == "https" || link.scheme() == "http" || link.scheme() == "mailto";
    return known && QDesktopServices::openUrl(link);
}

bool open_file(const fs::path& path) { return QDesktopServices::openUrl(url_of(path)); }

void show_in_folder(fs::path path) {
    std::error_code unreadable;
    path = fs::absolute(path, unreadable);
    while (!fs::exists(path, unreadable) && path.has_relative_path())
        path = path.parent_path();

    auto request = QDBusMessage::createMethodCall(file_manager, "/org/freedesktop/FileManager1", file_manager,
                                                  "ShowItems");
    request << QStringList(url_of(path).toString(QUrl::FullyEncoded)) << QString();
    call_on_bus(qApp, request, [path](const QDBusPendingCall& answer) {
        // Not every file manager can select a file.
        if (answer.isError())
            QDesktopServices::openUrl(url_of(path.parent_path()));
    });
}

} // namespace velmo
