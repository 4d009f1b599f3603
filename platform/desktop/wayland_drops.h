#pragma once

class QGuiApplication;

namespace velmo {

/// Keeps GNOME from ending the program when something is dropped on it. For programs on Wayland.
void survive_drops(QGuiApplication& program);

} // namespace velmo
