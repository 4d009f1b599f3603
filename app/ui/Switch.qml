import QtQuick
import velmo

// A setting that is on or off. It shows what `on` says and never changes it: on `toggled`, store the new state.
Clickable {
    id: control

    required property bool on

    readonly property color ink: on ? Theme.accent : Theme.textFaint
    readonly property real paleness: 0.4 // while it can't be switched

    signal toggled(bool on)

    implicitWidth: 36
    implicitHeight: 22
    radius: 11
    color: enabled ? ink : Qt.alpha(ink, paleness * ink.a)
    hoverColor: color
    checkable: true
    isOn: on
    onClicked: toggled(!on)

    contentItem: SwitchKnob {
        // As pale as the rest, and yet nothing shines through it.
        color: control.enabled ? "white" : Qt.tint(Theme.card, Qt.alpha("white", control.paleness))
        on: control.on
        glides: control.hovered || control.visualFocus
    }
}
