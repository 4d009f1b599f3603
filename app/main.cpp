#include "app/shell/shell.h"
#include "app/ui/window.h"
#include "platform/user_folders.h"

#include <QGuiApplication>
#include <QQmlEngine>
#include <QQuickWindow>

#include <cstdio>

int main(int argc, char** argv) {
    const QGuiApplication application(argc, argv);
    velmo::prepare_windows();

    const auto folder = velmo::user_data_folder() / "velmo";
    std::filesystem::create_directories(folder);
    velmo::Shell shell({.folder = folder, .server = "ws://127.0.0.1:5281/ws"});
    QObject::connect(&shell, &velmo::Shell::failed, [] { QGuiApplication::exit(1); });

    QQmlEngine engine;
    const auto window = velmo::open_window(engine, "MainWindow", {{"shell", QVariant::fromValue(&shell)}});
    if (!window) {
        std::fprintf(stderr, "%s\n", qUtf8Printable(window.error()));
        return 1;
    }
    shell.open();
    return QGuiApplication::exec();
}
