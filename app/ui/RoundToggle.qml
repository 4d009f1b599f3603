import QtQuick
import velmo

// A round switch on a dark ground, such as a microphone's. It shows what `on` says and never changes it.
Clickable {
    id: control

    required property string symbol
    required property bool on
    property real size: 40

    tip: text
    radius: size / 2
    implicitWidth: size
    implicitHeight: size
    color: on ? "white" : Qt.rgba(1, 1, 1, 0.14)
    hoverColor: color
    opacity: hovered ? 0.9 : 1
    checkable: true
    isOn: on

    contentItem: Item {
        Icon {
            anchors.centerIn: parent
            name: control.symbol
            size: 0.42 * control.size
            color: control.on ? "black" : "white"
        }
    }
}
