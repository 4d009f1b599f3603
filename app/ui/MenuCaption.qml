import QtQuick
import velmo

// Names the entries below it in a menu.
Item {
    id: caption

    required property string text

    implicitWidth: label.implicitWidth + 18
    implicitHeight: visible ? 24 : 0

    Label {
        id: label
        x: 9
        anchors.verticalCenter: parent.verticalCenter
        text: caption.text
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
        Accessible.role: Accessible.StaticText
    }
}
