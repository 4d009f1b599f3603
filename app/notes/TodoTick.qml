import QtQuick
import velmo

// Shows whether a to-do is done, and toggles it.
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
