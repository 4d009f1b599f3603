import QtQuick
import velmo

// A file of any type, with its name, its progress and the actions that are possible now.
Clickable {
    id: card

    // A MessageRow.
    required property Item row

    readonly property var file: row.item.file
    readonly property FileActions actions: row.view.files
    readonly property bool canBeTaken: file.here && !row.view.secret
    readonly property bool clickDoesSomething: canBeTaken || file.fetchable
    // Too narrow for every button. Clicking the card also shows the file in its folder.
    readonly property bool narrow: width < 240

    objectName: "file-" + file.id
    text: file.name + ", " + status.line
    radius: 10
    color: Theme.fill
    hoverColor: clickDoesSomething ? Qt.alpha(Theme.text, 0.08) : Theme.fill
    cursorShape: clickDoesSomething ? Qt.PointingHandCursor : Qt.ArrowCursor
    padding: 10
    focusPolicy: row.buttonFocus
    onClicked: {
        if (canBeTaken)
            actions.showInFolder(file);
        else if (file.fetchable)
            actions.fetch(file);
    }

    FileStatus {
        id: status
        app: card.row.view.home.app
        file: card.file
    }

    contentItem: Column {
        spacing: 6

        Item {
            width: parent.width
            height: 34

            Icon {
                id: icon
                anchors.verticalCenter: parent.verticalCenter
                name: card.file.icon
                size: 24
                color: Theme.accent
            }
            Label {
                x: icon.width + 10
                width: parent.width - x
                text: card.file.name
                font.weight: Font.Medium
            }
            Label {
                anchors.bottom: parent.bottom
                x: icon.width + 10
                width: parent.width - x
                text: status.line
                color: Theme.textSecondary
                font.pixelSize: Theme.Small
            }
        }
        // Has the same height in every state, so that the list doesn't move when the file arrives. It is missing if
        // the file is lost, and in secret chats: there, a click on the card downloads the file, and nothing can be done
        // with it afterwards.
        Item {
            visible: !card.row.view.secret && (card.file.here || card.file.underway || card.file.fetchable)
            width: parent.width
            height: 16

            ProgressLine {
                visible: card.file.underway
                anchors.verticalCenter: parent.verticalCenter
                width: parent.width
                fraction: status.fraction
            }
            Row {
                x: -4
                spacing: 6

                TextButton {
                    objectName: "open-" + card.file.id
                    small: true
                    visible: card.canBeTaken
                    text: "Open"
                    focusPolicy: card.row.buttonFocus
                    onClicked: card.actions.open(card.file)
                }
                TextButton {
                    objectName: "show-" + card.file.id
                    small: true
                    visible: card.canBeTaken && !card.narrow
                    text: "Show in Folder"
                    focusPolicy: card.row.buttonFocus
                    onClicked: card.actions.showInFolder(card.file)
                }
                TextButton {
                    objectName: "saveas-" + card.file.id
                    small: true
                    visible: card.canBeTaken
                    text: "Save As…"
                    focusPolicy: card.row.buttonFocus
                    onClicked: card.actions.saveAs(card.file)
                }
                TextButton {
                    objectName: "fetch-" + card.file.id
                    small: true
                    visible: card.file.fetchable
                    text: card.file.failed ? "Try Again" : "Download"
                    focusPolicy: card.row.buttonFocus
                    onClicked: card.actions.fetch(card.file)
                }
            }
        }
    }
}
