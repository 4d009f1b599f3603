#pragma once
#include <QString>
#include <QVariantMap>

#include <expected>
#include <memory>

class QQmlEngine;
class QQuickWindow;

namespace velmo {

/// What all windows of the program share: fonts, and how they are drawn. Once, after the application object
/// is made.
void prepare_windows();

/// Opens the window of NAME.qml, whose root is a Window, and gives its properties these values first. On
/// failure says what is wrong with the file or missing on this PC.
std::expected<std::unique_ptr<QQuickWindow>, QString> open_window(QQmlEngine& engine, const QString& name,
                                                                  const QVariantMap& properties = {});

void show_in_the_middle(QQuickWindow& window);

bool is_on_wayland();

} // namespace velmo
