#pragma once
#include <QString>
#include <QUrl>
#include <QVariantMap>

#include <expected>
#include <memory>

class QQmlEngine;
class QQuickWindow;

namespace velmo {

/// Sets up what all windows share, such as fonts and rendering. Call this once, after the application object
/// has been created.
void prepare_windows();

/// Makes Qt load the fonts that the chats are written in. Otherwise the first text in each of them waits for
/// that.
void prepare_fonts();

/// Returns the address of NAME.qml.
QUrl view_file(const QString& name);

/// Opens the window in NAME.qml, whose root is a Window, with these initial properties. On failure, returns
/// what is wrong with the file or missing on this PC.
std::expected<std::unique_ptr<QQuickWindow>, QString> open_window(QQmlEngine& engine, const QString& name,
                                                                  const QVariantMap& properties = {});

void show_in_the_middle(QQuickWindow& window);

bool is_on_wayland();

} // namespace velmo
