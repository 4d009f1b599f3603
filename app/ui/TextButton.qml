import QtQuick
import velmo

// A button that is only its words.
Clickable {
    id: control

    property color textColor: Theme.accent

    horizontalPadding: 10
    verticalPadding: 4
    opacity: enabled ? 1 : 0.4

    contentItem: Label {
        text: control.text
        color: control.textColor
        font.weight: Font.Medium
        horizontalAlignment: Text.AlignHCenter
        verticalAlignment: Text.AlignVCenter
    }
}
