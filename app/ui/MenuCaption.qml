import QtQuick
import velmo

// A heading for the menu entries below it.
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
