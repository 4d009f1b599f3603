import QtQuick
import velmo

// A button in a CallPill.
Clickable {
    id: control

    color: Theme.red
    hoverColor: Qt.lighter(color, 1.08)
    radius: height / 2
    horizontalPadding: 10
    verticalPadding: 3
    opacity: enabled ? 1 : 0.4

    contentItem: Label {
        text: control.text
        color: "white"
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
    }
}
