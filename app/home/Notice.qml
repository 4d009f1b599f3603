import QtQuick
import velmo

// One short line near the bottom of the window.
Rectangle {
    id: notice
    objectName: "notice"

    required property string text

    visible: text !== ""
    anchors.bottom: parent.bottom
    anchors.bottomMargin: 70
    anchors.horizontalCenter: parent.horizontalCenter
    width: Math.min(label.implicitWidth + 28, parent.width - 40)
    height: label.implicitHeight + 14
    radius: height / 2
    color: Theme.dark ? "#3a3a3c" : "#333333"

    Label {
        id: label
        anchors.centerIn: parent
        width: parent.width - 28
        text: notice.text
        color: "white"
        font.pixelSize: Theme.Compact
        Accessible.role: Accessible.AlertMessage
    }
}
