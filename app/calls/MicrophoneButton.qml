import velmo

// Mutes the user in a call's bar.
IconButton {
    required property bool on

    text: on ? "Mute" : "Unmute"
    symbol: on ? "mic" : "mic-off"
    size: 30
    iconSize: 14
    iconColor: on ? Theme.text : "white"
    color: on ? Theme.fill : Theme.orange
    hoverColor: on ? Qt.alpha(Theme.text, 0.12) : Qt.lighter(color, 1.08)
}
