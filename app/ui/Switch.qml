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
    layer.enabled: !enabled // or the color shines through the knob
    Accessible.role: Accessible.CheckBox
    Accessible.checkable: true
    Accessible.checked: on
    onClicked: toggled(!on)

    contentItem: SwitchKnob {
        on: control.on
        glides: control.hovered || control.visualFocus
    }
}
