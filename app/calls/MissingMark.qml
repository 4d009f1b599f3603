import QtQuick
import velmo

// Marks a button whose device is missing.
Pill {
    required property bool shown

    visible: shown
    anchors.right: parent.right
    anchors.top: parent.top
    width: 13
    height: width
    color: Theme.orange

    Label {
        anchors.centerIn: parent
        text: "!"
        color: "white"
        font.pixelSize: 10
        font.weight: Font.Bold
        Accessible.ignored: true
    }
}
