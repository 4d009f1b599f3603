#include "app/ui/window.h"

#include "app/ui/action_handler.h"
#include "app/ui/caret.h"
#include "app/ui/composed_text.h"
#include "app/ui/logo.h"
#include "app/ui/theme.h"
#include "platform/desktop/window_fill.h"
#include "platform/memory.h"

#include <QDateTime>
#include <QDir>
#include <QGuiApplication>
#include <QIcon>
#include <QPalette>
#include <QPlatformSurfaceEvent>
#include <QPointingDevice>
#include <QQmlComponent>
#include <QQmlFileSelector>
#include <QQuickWindow>
#include <QScreen>
#include <QStandardPaths>
#include <qpa/qwindowsysteminterface.h>

#include <algorithm>

/// Made by Qt's build tools: the list of this program's types for QML.
void qml_register_types_velmo();

namespace velmo {

namespace {

/// Qt keeps QML files as it has read them, for the next start. In them stand numbers of this program's types,
/// and Qt doesn't notice when another build has changed those.
void forget_views_of_other_builds() {
    const QFileInfo program(QCoreApplication::applicationFilePath());
    const auto build =
        QString("%1 %2").arg(program.lastModified().toMSecsSinceEpoch()).arg(program.size()).toLatin1();
    QDir kept(QStandardPaths::writableLocation(QStandardPaths::CacheLocation) + "/qmlcache");
    QFile mark(kept.filePath("build"));
    if (mark.open(QIODevice::ReadOnly) && mark.readAll() == build)
        return;
    mark.close();
    kept.removeRecursively();
    kept.mkpath(".");
    if (mark.open(QIODevice::WriteOnly))
        mark.write(build);
}

/// Without a graphics card OpenGL is emulated by the processor. Qt's own way of drawing then opens a window
/// in a third of the time and memory.
void choose_renderer() {
    const bool has_graphics_card = !QDir("/dev/dri").entryList({"renderD*"}, QDir::System).isEmpty();
    const bool chosen =
        qEnvironmentVariableIsSet("QT_QUICK_BACKEND") || qEnvironmentVariableIsSet("QSG_RHI_BACKEND");
    if (!has_graphics_card && !chosen)
        QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
}

/// Where the desktop has no dialogs for files, Qt draws them. It finds only by this which of its files follow
/// the window's palette.
void use_window_colours_in_dialogs(QQmlEngine& engine) {
    auto* selector = new QQmlFileSelector(&engine, &engine);
    selector->setExtraSelectors({"Fusion"});
}

/// On Wayland desktops with gestures, Qt 6.4 knows a touchpad and no mouse. Every click then comes from a
/// finger, and handlers for the right button take those of the left one, too.
void make_sure_of_a_mouse() {
    using Can = QInputDevice::Capability;
    if (std::ranges::count(QInputDevice::devices(), QInputDevice::DeviceType::Mouse, &QInputDevice::type) > 0)
        return;
    QWindowSystemInterface::registerInputDevice(new QPointingDevice(
        "mouse", 1, QInputDevice::DeviceType::Mouse, QPointingDevice::PointerType::Generic,
        Can::Position | Can::Scroll | Can::Hover, 1, 16, {}, {}, qApp));
}

/// Gives the window its colour from the moment at which the desktop has it.
class Filler : public QObject {
public:
    explicit Filler(QWindow& window) : QObject(&window) {
        window.installEventFilter(this);
        connect(&theme(), &Theme::changed, this, [&window] {
            if (window.handle())
                fill_until_drawn(window, theme().background());
        });
    }

    bool eventFilter(QObject* window, QEvent* event) override {
        if (event->type() == QEvent::PlatformSurface &&
            static_cast<QPlatformSurfaceEvent*>(event)->surfaceEventType() ==
                QPlatformSurfaceEvent::SurfaceCreated)
            fill_until_drawn(*static_cast<QWindow*>(window), theme().background());
        return false;
    }
};

/// Some desktops, such as GNOME on Wayland, leave title bars to the program: Qt draws them in these colours.
void color_title_bars() {
    auto colours = QGuiApplication::palette();
    colours.setColor(QPalette::Window, theme().surface());
    colours.setColor(QPalette::WindowText, theme().text());
    colours.setColor(QPalette::Disabled, QPalette::WindowText, theme().text_faint());
    QGuiApplication::setPalette(colours);
    if (!is_on_wayland())
        return;
    // Only a new title bar takes them. A window whose title bar the desktop draws would get a second one.
    for (auto* window : QGuiApplication::topLevelWindows()) {
        if (window->frameMargins().isNull())
            continue;
        window->setFlag(Qt::FramelessWindowHint);
        window->setFlag(Qt::FramelessWindowHint, false);
    }
}

} // namespace

void prepare_windows() {
    give_back_large_buffers();
    forget_views_of_other_builds();
    qml_register_types_velmo();
    QGuiApplication::setApplicationVersion(VELMO_VERSION);
    choose_renderer();
    QGuiApplication::setFont(theme().font(Theme::Body));
    // Letters as the desktop draws them; small ones are sharper than those that Qt Quick scales.
    QQuickWindow::setTextRenderType(QQuickWindow::NativeTextRendering);
    color_title_bars();
    QObject::connect(&theme(), &Theme::changed, qApp, color_title_bars);
    QGuiApplication::setWindowIcon(QIcon(QPixmap::fromImage(logo_picture({128, 128}))));
    make_sure_of_a_mouse();
    rest_the_caret();
    listen_for_action_keys();
    finish_composing_by_presses();
}

std::expected<std::unique_ptr<QQuickWindow>, QString> open_window(QQmlEngine& engine, const QString& name,
                                                                  const QVariantMap& properties) {
    QQmlComponent component(&engine, QUrl("qrc:/qt-project.org/imports/velmo/" + name + ".qml"));
    // Qt would crash on a file with a mistake in it.
    std::unique_ptr<QObject> root(component.isReady() ? component.createWithInitialProperties(properties)
                                                      : nullptr);
    if (!root)
        return std::unexpected(component.errorString());
    if (!qobject_cast<QQuickWindow*>(root.get()))
        return std::unexpected(name + ".qml is no window");
    use_window_colours_in_dialogs(engine);
    std::unique_ptr<QQuickWindow> window(static_cast<QQuickWindow*>(root.release()));
    new Filler(*window);
    return window;
}

void show_in_the_middle(QQuickWindow& window) {
    QRect area(QPoint(), window.size());
    area.moveCenter(window.screen()->geometry().center());
    window.setGeometry(area);
    window.show();
}

bool is_on_wayland() { return QGuiApplication::platformName().startsWith("wayland"); }

} // namespace velmo
