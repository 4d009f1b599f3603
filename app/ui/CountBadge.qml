import QtQuick
import velmo

// A number in a pill.
Pill {
    id: badge

    required property int count
    property color textColor: "white"
    property int most: 999

    implicitWidth: Math.max(20, number.implicitWidth + 14)
    implicitHeight: number.implicitHeight + 4
    color: Theme.accent

    Label {
        id: number
        anchors.horizontalCenter: parent.horizontalCenter
        // Centres the digits, which are 8 pixels high. Their line has more room below them than above.
        anchors.baseline: parent.verticalCenter
        anchors.baselineOffset: 4
        text: badge.count <= badge.most ? badge.count : badge.most + "+"
        color: badge.textColor
        font.pixelSize: Theme.Small
        font.weight: Font.Bold
    }
}
