import QtQuick
import velmo

// The photo of the user or of a group, with a button to change it.
Column {
    id: choice

    required property Home home
    // The ID of the user's account or of the group.
    required property string identity
    property alias name: avatar.name
    property alias size: avatar.size
    property bool editable: true

    readonly property string group: identity === home.app.account ? "" : identity

    spacing: 8

    Clickable {
        objectName: "photo-" + choice.identity
        anchors.horizontalCenter: parent.horizontalCenter
        enabled: choice.editable
        text: "Set new photo"
        radius: width / 2
        // Opaque, so that the focus ring appears around the photo.
        color: Theme.card
        hoverColor: color
        onClicked: dialog.open()

        contentItem: Avatar {
            id: avatar
            identity: choice.identity
        }
        Rectangle {
            visible: choice.editable
            anchors.right: parent.right
            anchors.bottom: parent.bottom
            anchors.margins: -2
            width: 0.34 * avatar.size
            height: width
            radius: width / 2
            color: Theme.accent
            border.width: 2
            border.color: Theme.card

            Icon {
                anchors.centerIn: parent
                name: "camera"
                size: 0.16 * avatar.size
                color: "white"
            }
        }
    }
    Row {
        anchors.horizontalCenter: parent.horizontalCenter
        visible: choice.editable

        TextButton {
            objectName: "set-photo-" + choice.identity
            text: "Set New Photo…"
            horizontalPadding: 7
            onClicked: dialog.open()
        }
        TextButton {
            objectName: "remove-photo-" + choice.identity
            visible: avatar.hasPhoto
            text: "Remove"
            textColor: Theme.red
            horizontalPadding: 7
            onClicked: choice.home.cropper.removePhoto(choice.group)
        }
    }
    FilePicker {
        id: dialog
        inWindow: choice.home.scripted
        kind: DesktopFileDialog.File
        acceptLabel: "Choose"
        onPicked: files => choice.home.cropper.openFile(files[0], choice.group)
    }
}
