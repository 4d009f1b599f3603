import QtQuick
import velmo

// The face of what floats over the window: menus, boxes and tips.
Rectangle {
    radius: 9
    color: Theme.card
    border.color: Theme.border

    SoftShadow {
        anchors.fill: parent
        radius: parent.radius
    }
}
