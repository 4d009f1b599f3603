import QtQuick
import velmo

// Shows the date of the messages below it.
Item {
    property alias text: label.text

    Pill {
        anchors.horizontalCenter: parent.horizontalCenter
        y: 12
        width: label.implicitWidth + 20
        height: label.implicitHeight + 6
        color: Qt.alpha(Theme.text, 0.07 * Theme.text.a)

        Label {
            id: label
            anchors.centerIn: parent
            color: Theme.textSecondary
            font.pixelSize: Theme.Small
            font.weight: Font.DemiBold
        }
    }
}
