import QtQuick
import QtQuick.Templates as T
import velmo

// Thin, over the content, and only there while it is of use.
T.ScrollBar {
    id: control

    implicitWidth: 10
    implicitHeight: 10
    padding: 2
    minimumSize: 0.05
    visible: size < 1
    Accessible.ignored: true // screen readers go through the content itself

    contentItem: Rectangle {
        implicitWidth: 6
        implicitHeight: 6
        radius: 3
        color: control.pressed || control.hovered ? Theme.textSecondary : Theme.textFaint
    }
}
