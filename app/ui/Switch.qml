import QtQuick
import velmo

// A setting that is on or off. It shows what `on` says and never changes it: on `toggled`, store the new state.
Clickable {
    id: control

    required property bool on

    signal toggled(bool on)

    implicitWidth: 36
    implicitHeight: 22
    radius: 11
    color: on ? Theme.accent : Theme.textFaint
    hoverColor: color
    opacity: enabled ? 1 : 0.4
    Accessible.role: Accessible.CheckBox
    Accessible.checkable: true
    Accessible.checked: on
    onClicked: toggled(!on)

    contentItem: Item {
        Rectangle {
            x: control.on ? parent.width - width - 2 : 2
            anchors.verticalCenter: parent.verticalCenter
            width: 18
            height: 18
            radius: 9
            color: "white"

            Behavior on x {
                enabled: control.hovered || control.visualFocus
                NumberAnimation { duration: 100 }
            }
        }
    }
}
