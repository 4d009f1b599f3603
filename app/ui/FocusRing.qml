import QtQuick
import velmo

// Marks the item that has the keyboard focus.
Rectangle {
    color: "transparent"
    border.width: 2
    border.color: Theme.accent
}
