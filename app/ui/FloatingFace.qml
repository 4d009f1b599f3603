import QtQuick
import velmo

// The background of everything that floats over the window: menus, dialogs and tooltips.
Rectangle {
    radius: 9
    color: Theme.card
    border.color: Theme.border

    SoftShadow {
        anchors.fill: parent
        radius: parent.radius
    }
}
