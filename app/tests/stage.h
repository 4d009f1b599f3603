#pragma once
#include "app/script/hand.h"

#include <QImage>
#include <QQmlEngine>
#include <QStringList>

#include <functional>
#include <memory>
#include <source_location>

namespace velmo {

/// A window on an invisible screen that tests look at and use like a person would. Elements are found by
/// their objectName. A test fails if QML reports anything while its Stage exists.
class Stage {
public:
    /// Shows a QML item at a size of 800 by 600: `Stage stage("Button { objectName: \"ok\"; text: \"OK\"
    /// }")`.
    explicit Stage(const QString& item);
    /// Opens a QML file from this folder whose root is a Window.
    static Stage of_file(const QString& name);
    /// Opens the program's window NAME.qml with these properties.
    static Stage of_window(const QString& name, const QVariantMap& properties);
    ~Stage();

    QQuickWindow& window() { return *m_window; }
    Hand& hand() { return m_hand; }

    /// Returns the element. If it doesn't exist, the test fails and gets an item of no size.
    QQuickItem& element(const QString& name);
    bool shows(const QString& name) const { return find_element(*m_window, name) != nullptr; }
    QVariant value(const QString& name, const char* property) { return element(name).property(property); }
    void click(const QString& name, Qt::MouseButton button = Qt::LeftButton);
    /// The name of the element that has the keyboard focus.
    QString focus() const;

    /// What the window looks like now. With VELMO_PICTURES=FOLDER it is also written to FOLDER/NAME.png.
    QImage picture(const QString& name = {});
    /// Keeps the window running until the condition is true. The test fails after a minute.
    void wait_until(const std::function<bool()>& condition,
                    std::source_location place = std::source_location::current());

    /// Checks that every visible button has an objectName, a name for screen readers and can be reached by
    /// keyboard, that no text is interpreted as markup, and that all texts are readable in light and dark.
    void expect_accessible();

private:
    struct Warnings;
    Stage(const QUrl& url, const QByteArray& source, const QVariantMap& properties = {});

    std::unique_ptr<Warnings> m_warnings;
    std::unique_ptr<QQmlEngine> m_engine;
    std::unique_ptr<QQuickWindow> m_window;
    Hand m_hand;
    QQuickItem m_missing;
};

} // namespace velmo
