import QtQuick
import velmo

// A setting that is on or off. It never changes `on` itself: store the new state when `toggled` is emitted.
Clickable {
    id: control

    required property bool on

    readonly property color ink: on ? Theme.accent : Theme.textFaint
    readonly property real paleness: 0.4 // opacity while disabled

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
        // As faded as the rest of the switch, but opaque, so that nothing shines through.
        color: control.enabled ? "white" : Qt.tint(Theme.card, Qt.alpha("white", control.paleness))
        on: control.on
        glides: control.hovered || control.visualFocus
    }
}
