import QtQuick
import velmo

// A button that consists only of its text.
Clickable {
    id: control

    property color textColor: Theme.accent
    // For buttons in a line of small text.
    property bool small: false

    horizontalPadding: small ? 4 : 10
    verticalPadding: small ? 1 : 4
    font.weight: small ? Font.DemiBold : Font.Medium
    opacity: enabled ? 1 : 0.4

    contentItem: Label {
        text: control.text
        color: control.textColor
        font.pixelSize: control.small ? Theme.Small : Theme.Body
        font.weight: control.font.weight
        horizontalAlignment: Text.AlignHCenter
        verticalAlignment: Text.AlignVCenter
    }
}
