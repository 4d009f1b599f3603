import QtQuick
import velmo

Window {
    id: window

    required property string text

    title: "velmo"
    width: 460
    height: Math.ceil(content.height) + 48
    visible: true
    color: Theme.background

    Row {
        id: content
        x: 24
        y: 24
        spacing: 16

        Icon {
            name: "circle-alert"
            size: 28
            color: Theme.red
        }
        Column {
            width: window.width - 48 - 28 - content.spacing
            spacing: 20

            Label {
                objectName: "failure-text"
                width: parent.width
                text: window.text
                wrap: true
            }
            Button {
                objectName: "failure-ok"
                anchors.right: parent.right
                text: "OK"
                primary: true
                focus: true
                onClicked: window.close()
            }
        }
    }
}
