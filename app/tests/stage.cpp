#include "app/tests/stage.h"

#include "app/tests/readable.h"
#include "app/ui/theme.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QQmlComponent>
#include <gtest/gtest.h>

namespace velmo {

/// Makes the test fail on any Qt warning while this object exists.
struct Stage::Warnings {
    Warnings() { s_before = qInstallMessageHandler(&Warnings::on_message); }
    ~Warnings() { qInstallMessageHandler(s_before); }

    static void on_message(QtMsgType type, const QMessageLogContext& context, const QString& text) {
        if (type == QtWarningMsg || type == QtCriticalMsg)
            ADD_FAILURE() << qUtf8Printable(text);
        else
            s_before(type, context, text);
    }

    static inline QtMessageHandler s_before = nullptr;
};

namespace {

std::unique_ptr<QQuickWindow> open(QQmlEngine& engine, const QUrl& url, const QByteArray& source,
                                   const QVariantMap& properties) {
    QQmlComponent component(&engine);
    if (source.isEmpty())
        component.loadUrl(url);
    else
        component.setData(source, url);
    std::unique_ptr<QObject> root(component.isReady() ? component.createWithInitialProperties(properties)
                                                      : nullptr);
    if (!qobject_cast<QQuickWindow*>(root.get()))
        qFatal("no window: %s", qUtf8Printable(component.errorString()));
    return std::unique_ptr<QQuickWindow>(static_cast<QQuickWindow*>(root.release()));
}

const char* const frame = R"(import QtQuick
import QtQuick.Layouts
import QtQuick.Templates as T
import velmo
T.ApplicationWindow {
    width: 800
    height: 600
    visible: true
    color: Theme.background
    %1
})";

/// Whether the arrow keys reach the item. A menu or a list is a single tab stop.
bool arrow_keys_reach(const QQuickItem& item) {
    const QQuickItem* around = &item;
    while (around && !around->inherits("QQuickListView") && !around->inherits("velmo::MessageList"))
        around = around->parentItem();
    return around != nullptr;
}

void expect_accessible_item(const QQuickItem& item) {
    if (item.inherits("QQuickText"))
        EXPECT_EQ(item.property("textFormat").toInt(), Qt::PlainText)
            << qUtf8Printable(item.property("text").toString());
    if (!item.inherits("QQuickAbstractButton"))
        return;
    // Qt reports the text as the item's name once a screen reader is running.
    const QString name = item.property("text").toString();
    EXPECT_FALSE(name.isEmpty()) << "no name for screen readers: " << qUtf8Printable(item.objectName());
    EXPECT_FALSE(item.objectName().isEmpty()) << "no objectName: " << qUtf8Printable(name);
    EXPECT_TRUE(item.activeFocusOnTab() || arrow_keys_reach(item))
        << "out of the keyboard's reach: " << qUtf8Printable(name);
}

void for_each_visible(const QQuickItem& parent, const std::function<void(const QQuickItem&)>& visit) {
    for (const QQuickItem* child : parent.childItems()) {
        if (!child->isVisible())
            continue;
        visit(*child);
        for_each_visible(*child, visit);
    }
}

} // namespace

Stage::Stage(const QUrl& url, const QByteArray& source, const QVariantMap& properties)
    : m_warnings(std::make_unique<Warnings>()), m_engine(std::make_unique<QQmlEngine>()),
      m_window(open(*m_engine, url, source, properties)), m_hand(*m_window) {
    m_window->requestActivate();
    picture();
}

Stage::Stage(const QString& item) : Stage(QUrl("qrc:/stage.qml"), QString(frame).arg(item).toUtf8()) {}

Stage Stage::of_file(const QString& name) {
    return {QUrl::fromLocalFile(QDir(VELMO_TESTS).filePath(name)), {}};
}

Stage Stage::of_window(const QString& name, const QVariantMap& properties) {
    return {QUrl("qrc:/qt-project.org/imports/velmo/" + name + ".qml"), {}, properties};
}

Stage::~Stage() = default;

QQuickItem& Stage::element(const QString& name) {
    if (QQuickItem* found = find_element(*m_window, name))
        return *found;
    ADD_FAILURE() << "nothing called " << qUtf8Printable(name) << " can be seen";
    return m_missing;
}

void Stage::click(const QString& name, Qt::MouseButton button) {
    // Items that have just opened get their place when the next frame is drawn.
    picture();
    m_hand.click(middle_of(element(name)), button);
    QCoreApplication::processEvents();
}

QString Stage::focus() const {
    const QQuickItem* item = m_window->activeFocusItem();
    return item ? item->objectName() : QString();
}

QImage Stage::picture(const QString& name) {
    QCoreApplication::processEvents();
    QImage image = m_window->grabWindow();
    if (const QString folder = qEnvironmentVariable("VELMO_PICTURES"); !folder.isEmpty() && !name.isEmpty())
        EXPECT_TRUE(image.save(QDir(folder).filePath(name + ".png")));
    return image;
}

void Stage::wait_until(const std::function<bool()>& condition, std::source_location place) {
    const QDeadlineTimer deadline(std::chrono::seconds(60)); // the machine may be busy
    while (!condition() && !deadline.hasExpired()) {
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
        // `processEvents()` leaves these events out, unlike the program's own event loop.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    EXPECT_TRUE(condition()) << "waited in vain at " << place.file_name() << ':' << place.line();
}

void Stage::expect_accessible() {
    for_each_visible(*m_window->contentItem(), expect_accessible_item);
    const bool was_dark = theme().is_dark();
    for (const bool dark : {!was_dark, was_dark}) {
        theme().set_dark(dark);
        const QImage shown = picture();
        for_each_visible(*m_window->contentItem(),
                         [&](const QQuickItem& item) { expect_readable(item, shown); });
    }
}

} // namespace velmo
