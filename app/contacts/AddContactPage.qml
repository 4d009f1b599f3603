import QtQuick
import QtQuick.Layouts
import velmo

// The ways to add a contact: a code for somebody nearby, the user's own link, or the other person's link.
Page {
    id: page
    objectName: "add-page"

    required property Home home

    title: "Add Contact"
    buttons: TextButton {
        objectName: "add-done"
        text: "Done"
        onClicked: page.home.closePage()
    }

    Section {
        heading: "Your QR code"

        SectionRow {
            contentItem: ColumnLayout {
                spacing: 8

                Rectangle {
                    implicitWidth: 220
                    implicitHeight: 220
                    radius: 14
                    color: "white"
                    Layout.alignment: Qt.AlignHCenter

                    QrCode {
                        objectName: "qr-code"
                        anchors.centerIn: parent
                        text: code.link
                        Accessible.role: Accessible.Graphic
                        Accessible.name: "QR code of a link that adds one person"
                    }
                }
                Hint {
                    objectName: "qr-note"
                    visible: text !== ""
                    text: code.outcome
                    color: Theme.accent
                    horizontalAlignment: Text.AlignHCenter
                    Layout.fillWidth: true
                }
                Hint {
                    text: "Whoever scans this is added right away. It works once, for 10 minutes."
                    horizontalAlignment: Text.AlignHCenter
                    Layout.fillWidth: true
                }
            }
        }
    }
    Section {
        heading: "Your link"
        footnote: "People who open your link ask first: you accept them in Requests. Make a new link in Settings to stop "
            + "old ones working."

        SectionRow {
            contentItem: RowLayout {
                spacing: 10

                Code {
                    objectName: "own-link"
                    text: adding.ownLink
                    Layout.fillWidth: true
                }
                Button {
                    objectName: "copy-link"
                    text: "Copy Link"
                    onClicked: adding.copyOwnLink()
                }
            }
        }
    }
    Section {
        heading: "Add someone"
        footnote: "They're added once they accept, or right away with the QR code on their screen."

        SectionRow {
            contentItem: ColumnLayout {
                spacing: 10

                TextField {
                    objectName: "their-link"
                    text: adding.text
                    placeholderText: "Paste their link"
                    onTextEdited: adding.text = text
                    onAccepted: adding.add()
                    Layout.fillWidth: true
                }
                Hint {
                    visible: !adding.isBlank && !adding.isLink
                    text: "That isn't a contact link."
                }
                Button {
                    objectName: "add-contact"
                    text: "Add Contact"
                    primary: true
                    enabled: adding.isLink
                    onClicked: adding.add()
                }
            }
        }
    }
    Hint {
        id: status
        objectName: "add-status"
        x: 10
        width: parent.width - 20
        visible: text !== ""
        text: adding.status
        font.pixelSize: Theme.Body
        Accessible.role: Accessible.AlertMessage
    }

    readonly property OneTimeCode code: OneTimeCode {
        id: code
        app: page.home.app
        onUsed: name => adding.status = "Added " + name
    }
    readonly property ContactAdding adding: ContactAdding {
        id: adding
        app: page.home.app
        text: page.home.pageText
        onAnswered: Qt.callLater(page.show, status)
    }
}
