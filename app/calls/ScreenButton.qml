import QtQuick
import velmo

// A small round button on top of a picture.
IconButton {
    property bool on: false

    size: 32
    iconSize: 14
    iconColor: on ? "black" : "white"
    color: on ? "white" : Qt.rgba(0, 0, 0, 0.5)
    hoverColor: on ? "#dddddd" : Qt.rgba(0.3, 0.3, 0.3, 0.7)
}
