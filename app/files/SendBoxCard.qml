import QtQuick
import QtQuick.Layouts
import velmo

// The files that wait to be sent, over the chat.
FocusScope {
    id: overlay

    required property SendBox box
    // Its dialog is this window's own, which a script can use.
    required property bool inWindow
    // Takes the files that somebody pastes, too.
    required property var paster

    signal filesPicked(var files)

    Rectangle {
        anchors.fill: parent
        color: Qt.rgba(0, 0, 0, 0.22)

        MouseArea {
            anchors.fill: parent
            onPressed: {
                if (!arriving.running)
                    overlay.box.cancel();
            }
            onWheel: {}
        }
        // In some desktops' dialogs one click chooses a file: the second one of a double click lands here.
        Timer {
            id: arriving
            running: true
            interval: Application.styleHints.mouseDoubleClickInterval
        }
    }
    FloatingFace {
        id: card
        objectName: "send-card"
        anchors.centerIn: parent
        width: Math.min(440, parent.width - 20)
        height: content.implicitHeight + 40
        radius: 16

        MouseArea {
            anchors.fill: parent
        }
        ColumnLayout {
            id: content
            x: 20
            y: 20
            width: parent.width - 40
            spacing: 14

            Label {
                objectName: "box-title"
                text: overlay.box.title
                font.weight: Font.DemiBold
                Layout.fillWidth: true
            }
            Rectangle {
                visible: overlay.box.showsPicture
                implicitHeight: Math.min(280, overlay.height - 200)
                radius: 12
                color: Qt.rgba(0, 0, 0, 0.85)
                Layout.fillWidth: true

                Picture {
                    anchors.centerIn: parent
                    width: overlay.box.pictureSize.width * scaling
                    height: overlay.box.pictureSize.height * scaling
                    // Beside a bar its corners are square.
                    radius: width >= parent.width && height >= parent.height ? 12 : 0
                    image: overlay.box.picture

                    readonly property real scaling: Math.min(1, parent.width / 400, parent.height / 280)
                }
            }
            RowsView {
                id: list
                objectName: "pending-list"
                visible: !overlay.box.showsPicture
                implicitHeight: Math.min(contentHeight, 320, overlay.height - 200)
                spacing: 6
                model: overlay.box.files
                delegate: PendingFileRow {
                    width: list.width
                    onRemoved: overlay.box.remove(index)
                }
                Layout.fillWidth: true
            }
            Hint {
                visible: overlay.box.lacksFiles
                text: "Couldn't read that file."
                Layout.fillWidth: true
            }
            Rectangle {
                implicitHeight: caption.implicitHeight + 14
                radius: 10
                color: Theme.fill
                Layout.fillWidth: true

                TextField {
                    id: caption
                    objectName: "caption"
                    anchors.fill: parent
                    anchors.leftMargin: 12
                    anchors.rightMargin: 12
                    bare: true
                    focus: true
                    placeholderText: "Caption"
                    paster: overlay.paster
                    text: overlay.box.caption
                    onTextEdited: overlay.box.caption = text
                    onAccepted: overlay.box.send()
                }
            }
            RowLayout {
                spacing: 10

                Button {
                    objectName: "box-add"
                    small: true
                    text: "Add…"
                    onClicked: picker.open()
                }
                Item {
                    Layout.fillWidth: true
                }
                Button {
                    objectName: "box-cancel"
                    small: true
                    text: "Cancel"
                    onClicked: overlay.box.cancel()
                }
                Button {
                    objectName: "box-send"
                    small: true
                    primary: true
                    text: "Send"
                    onClicked: overlay.box.send()
                }
            }
        }
    }
    FilePicker {
        id: picker
        inWindow: overlay.inWindow
        acceptLabel: "Add"
        onPicked: files => {
            arriving.restart();
            overlay.filesPicked(files);
        }
    }
}
