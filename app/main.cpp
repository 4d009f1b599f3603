#include "app/ui/window.h"

#include <QGuiApplication>
#include <QQmlEngine>
#include <QQuickWindow>

#include <cstdio>

int main(int argc, char** argv) {
    const QGuiApplication application(argc, argv);
    velmo::prepare_windows();
    QQmlEngine engine;
    const auto window = velmo::open_window(engine, "MainWindow");
    if (!window) {
        std::fprintf(stderr, "%s\n", qUtf8Printable(window.error()));
        return 1;
    }
    return QGuiApplication::exec();
}
