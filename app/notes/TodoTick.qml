import QtQuick
import velmo

// Says whether a to-do is done, and changes it.
IconButton {
    required property bool done

    text: done ? "Not done after all" : "Done"
    symbol: done ? "circle-check" : "circle"
    iconColor: done ? Theme.accent : Theme.textSecondary
    size: 22
    iconSize: 18
    checkable: true
    isOn: done
}
