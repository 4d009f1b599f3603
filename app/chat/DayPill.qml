import QtQuick
import velmo

// Says on which day the messages below it were written.
Item {
    property alias text: label.text

    Rectangle {
        anchors.horizontalCenter: parent.horizontalCenter
        y: 12
        width: label.implicitWidth + 20
        height: label.implicitHeight + 6
        radius: height / 2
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
