import QtQuick
import velmo

// A button with a background.
Clickable {
    id: control

    // The main action of the page, which Enter should trigger as well.
    property bool primary: false
    // A primary button whose action can't be undone.
    property bool destructive: false
    property bool small: false

    readonly property bool strong: primary || destructive

    radius: small ? 6 : 7
    horizontalPadding: small ? 10 : 14
    verticalPadding: small ? 4 : 7
    color: destructive ? Theme.red : primary ? Theme.accent : Theme.fill
    hoverColor: strong ? Qt.lighter(color, 1.08) : Qt.alpha(Theme.text, 0.12)
    opacity: !enabled ? 0.4 : down ? 0.8 : 1

    contentItem: Label {
        text: control.text
        color: control.strong ? "white" : Theme.text
        font.pixelSize: control.small ? Theme.Compact : Theme.Body
        font.weight: Font.Medium
        horizontalAlignment: Text.AlignHCenter
        verticalAlignment: Text.AlignVCenter
    }
}
