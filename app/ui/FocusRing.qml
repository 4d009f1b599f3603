import QtQuick
import velmo

// Shows where the keyboard is.
Rectangle {
    color: "transparent"
    border.width: 2
    border.color: Theme.accent
}
