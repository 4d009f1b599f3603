import QtQuick
import velmo

Window {
    title: "velmo"
    width: 1080
    height: 720
    minimumWidth: 720
    minimumHeight: 460
    visible: true
    color: Theme.background

    Home {
        anchors.fill: parent
    }
}
