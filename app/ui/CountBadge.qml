import QtQuick
import velmo

// How many there are, in a pill.
Rectangle {
    id: badge

    required property int count
    property color textColor: "white"

    implicitWidth: Math.max(20, number.implicitWidth + 14)
    implicitHeight: number.implicitHeight + 4
    radius: height / 2
    color: Theme.accent

    Label {
        id: number
        anchors.centerIn: parent
        text: badge.count < 1000 ? badge.count : "999+"
        color: badge.textColor
        font.pixelSize: Theme.Small
        font.weight: Font.Bold
    }
}
