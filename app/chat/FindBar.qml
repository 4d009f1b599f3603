import QtQuick
import velmo

// Searches the open chat, and steps through what it finds.
Rectangle {
    required property ChatView view

    implicitHeight: 36
    color: Theme.surface
}
