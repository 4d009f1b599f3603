import QtQuick
import velmo

// Mutes and unmutes the user, in the bar of a call.
IconButton {
    id: control

    required property bool on
    // The microphone is switched on, but none is plugged in.
    property bool missing: false

    text: missing ? "Mute: there's no microphone yet, but one that you plug in would be live" : on ? "Mute" : "Unmute"
    symbol: on ? "mic" : "mic-off"
    size: 30
    iconSize: 14
    iconColor: on ? Theme.text : "white"
    color: on ? Theme.fill : Theme.orange
    hoverColor: on ? Qt.alpha(Theme.text, 0.12) : Qt.lighter(color, 1.08)

    MissingMark {
        shown: control.missing
    }
}
