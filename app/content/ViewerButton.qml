import QtQuick
import velmo

IconButton {
    size: 36
    iconSize: 16
    iconColor: "white"
    color: Qt.rgba(1, 1, 1, 0.16)
    hoverColor: Qt.rgba(1, 1, 1, 0.26)
}
