import QtQuick
import QtQuick.Layouts
import velmo

// Shows one picture of a chat across the whole window.
Rectangle {
    id: viewer
    objectName: "lightbox"

    required property Home home
    // The message with the picture, and whether its chat is secret. Pictures can't be taken out of secret chats.
    required property var item
    required property bool secret

    readonly property var file: item.file
    readonly property bool canBeTaken: file.here && !secret

    color: "black"
    focus: true
    Keys.onEscapePressed: home.closePicture()
    Keys.onPressed: event => event.accepted = picture.pressKey(event.key, event.modifiers)

    FileActions {
        id: actions
        app: viewer.home.app
        onCopied: notice.text = "Copied"
        onSaved: well => notice.text = well ? "Saved" : "Couldn't save"
    }
    FileDialogs {
        actions: actions
        inWindow: viewer.home.scripted
    }
    FullPicture {
        id: picture
        objectName: "lightbox-picture"
        anchors.fill: parent
        pictures: viewer.home.pictures
        file: viewer.file
        onDismissed: viewer.home.closePicture()

        PinchHandler {
            property real before: 1

            target: null
            onActiveChanged: {
                if (active)
                    before = picture.zoom;
            }
            onActiveScaleChanged: {
                if (active)
                    picture.zoom = before * activeScale;
            }
        }
    }
    Label {
        visible: !picture.visibleYet
        anchors.centerIn: parent
        text: "Loading…"
        color: Qt.rgba(1, 1, 1, 0.7)
    }
    Rectangle {
        width: parent.width
        height: 76
        gradient: Gradient {
            GradientStop { position: 0; color: Qt.rgba(0, 0, 0, 0.6) }
            GradientStop { position: 1; color: "transparent" }
        }

        MouseArea {
            anchors.fill: parent
        }
        RowLayout {
            x: 16
            y: 12
            width: parent.width - 32
            spacing: 10

            Label {
                text: viewer.file.name
                color: Qt.rgba(1, 1, 1, 0.85)
                font.weight: Font.DemiBold
                Layout.fillWidth: true
            }
            ViewerButton {
                objectName: "lb-forward"
                visible: viewer.canBeTaken
                text: "Forward to a chat"
                symbol: "forward"
                onClicked: viewer.home.openPage(Home.Forward, viewer.item.id)
            }
            ViewerButton {
                objectName: "lb-copy"
                visible: picture.loaded && !viewer.secret
                text: "Copy"
                symbol: "copy"
                onClicked: actions.copyPicture(viewer.file)
            }
            ViewerButton {
                objectName: "lb-save"
                visible: viewer.canBeTaken
                text: "Save As…"
                symbol: "download"
                onClicked: actions.saveAs(viewer.file)
            }
            ViewerButton {
                objectName: "lb-folder"
                visible: viewer.canBeTaken
                text: "Show in Folder"
                symbol: "folder-open"
                onClicked: actions.showInFolder(viewer.file)
            }
            ViewerButton {
                objectName: "lb-close"
                text: "Close (Esc)"
                symbol: "x"
                onClicked: viewer.home.closePicture()
            }
        }
    }
    Rectangle {
        visible: notice.text !== ""
        anchors.bottom: parent.bottom
        anchors.bottomMargin: 24
        anchors.horizontalCenter: parent.horizontalCenter
        width: notice.width + 28
        height: notice.height + 14
        radius: height / 2
        color: Qt.rgba(0.25, 0.25, 0.25, 0.9)

        Label {
            id: notice
            objectName: "lb-notice"
            anchors.centerIn: parent
            color: "white"
            font.pixelSize: Theme.Compact
            Accessible.role: Accessible.AlertMessage
        }
    }
}
