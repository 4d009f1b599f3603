import QtQuick
import velmo

// Shown instead of the main window when velmo can't start.
Window {
    id: window

    required property TroubleView trouble

    title: "velmo"
    width: 620
    height: 440
    visible: true
    color: Theme.page

    Column {
        anchors.centerIn: parent
        width: parent.width - 80
        spacing: 14

        Logo {
            anchors.horizontalCenter: parent.horizontalCenter
            width: 64
            height: 64
        }
        Label {
            width: parent.width
            text: window.trouble.title
            font.pixelSize: Theme.Heading
            font.weight: Font.Bold
            horizontalAlignment: Text.AlignHCenter
        }
        Label {
            anchors.horizontalCenter: parent.horizontalCenter
            width: Math.min(parent.width, 440)
            text: window.trouble.text
            color: Theme.textSecondary
            wrap: true
            horizontalAlignment: Text.AlignHCenter
        }
        Code {
            anchors.horizontalCenter: parent.horizontalCenter
            width: Math.min(parent.width, 440)
            text: window.trouble.folder
            wrap: true
            horizontalAlignment: Text.AlignHCenter
        }
        Row {
            anchors.horizontalCenter: parent.horizontalCenter
            topPadding: 6
            spacing: 10

            Button {
                objectName: "trouble-folder"
                text: "Show Folder"
                onClicked: window.trouble.showFolder()
            }
            Button {
                objectName: "trouble-quit"
                text: "Quit"
                primary: true
                focus: true
                onClicked: window.trouble.quit()
            }
        }
    }
}
