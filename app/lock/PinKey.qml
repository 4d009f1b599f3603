import QtQuick
import velmo

// A round key of the lock screen: a digit, or an icon without a background.
Clickable {
    id: control

    property string symbol
    required property real size

    radius: size / 2
    implicitWidth: size
    implicitHeight: size
    color: symbol === "" ? Theme.fill : "transparent"
    hoverColor: color
    opacity: hovered && enabled ? 0.8 : 1

    contentItem: Item {
        Label {
            anchors.centerIn: parent
            visible: control.symbol === ""
            text: control.text
            font.pixelSize: Math.round(control.size * 0.42)
        }
        Icon {
            anchors.centerIn: parent
            visible: control.symbol !== ""
            name: control.symbol
            size: Math.round(control.size * 0.35)
            color: Theme.text
        }
    }
}
