import QtQuick
import velmo

// A round button with an icon. Its text isn't drawn, but serves as the tooltip and as the name for screen readers.
Clickable {
    id: control

    required property string symbol
    property real size: 28
    property real iconSize: 0.55 * size
    property color iconColor: Theme.textSecondary

    tip: text
    radius: size / 2
    implicitWidth: size
    implicitHeight: size
    opacity: enabled ? 1 : 0.4

    contentItem: Item {
        Icon {
            anchors.centerIn: parent
            name: control.symbol
            size: control.iconSize
            color: control.iconColor
        }
    }
}
