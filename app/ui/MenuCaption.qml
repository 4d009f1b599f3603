import QtQuick
import QtQuick.Templates as T
import velmo

// Names the entries below it in a menu.
T.MenuItem {
    id: control

    enabled: false
    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: 24
    horizontalPadding: 9

    contentItem: Label {
        text: control.text
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
        verticalAlignment: Text.AlignVCenter
    }
}
