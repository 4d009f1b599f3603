import QtQuick
import QtQuick.Layouts
import velmo

// A file that was sent in a call.
RowLayout {
    id: card

    required property CallChat chat
    // A CallLine.
    required property var item
    readonly property string sender: Texts.inSentence(item.sender)

    spacing: 10

    component CardButton: Clickable {
        id: button
        color: Qt.rgba(1, 1, 1, 0.2)
        hoverColor: Qt.rgba(1, 1, 1, 0.3)
        horizontalPadding: 8
        verticalPadding: 3

        contentItem: Label {
            text: button.text
            color: "white"
            font.pixelSize: Theme.Compact
        }
    }

    Icon {
        name: "file"
        size: 20
        color: "white"
    }
    Column {
        spacing: 3
        Layout.fillWidth: true

        Label {
            width: parent.width
            text: card.item.text
            color: "white"
            font.weight: Font.Medium
            Accessible.role: Accessible.StaticText
        }
        Label {
            visible: text !== ""
            width: parent.width
            text: card.item.status
            color: Qt.rgba(1, 1, 1, 0.75)
            font.pixelSize: Theme.Small
            Accessible.role: Accessible.StaticText
        }
        ProgressLine {
            visible: card.item.step === CallChat.Coming
            width: Math.min(160, parent.width)
            fraction: card.item.progress
            color: Qt.rgba(1, 1, 1, 0.2)
            fillColor: "white"
        }
    }
    CardButton {
        objectName: "call-file-save-" + card.item.file
        visible: card.item.step === CallChat.Arrived
        text: "Save"
        tip: card.chat.asksForFolder ? "Save to a folder that you choose"
            : card.item.account === "" ? `Save to Downloads › ${card.chat.folder}`
            : `Save to Downloads › ${card.chat.folder} › ${card.sender}; or always save theirs, as they come`
        Accessible.description: card.item.text
        onClicked: card.chat.save(card.item.file)
    }
    IconButton {
        id: always
        objectName: "call-file-always-" + card.item.file
        visible: card.item.step === CallChat.Arrived && card.item.account !== "" && !card.chat.asksForFolder
        text: "More ways to save"
        symbol: "chevron-down"
        size: 22
        iconSize: 11
        iconColor: "white"
        color: Qt.rgba(1, 1, 1, 0.2)
        hoverColor: Qt.rgba(1, 1, 1, 0.3)
        onClicked: menu.popup(always, 0, height + 4)
    }
    CardButton {
        objectName: "call-file-show-" + card.item.file
        visible: card.item.step === CallChat.Saved
        text: "Show"
        tip: "Show in Folder"
        Accessible.description: card.item.text
        onClicked: card.chat.showInFolder(card.item.file)
    }
    Menu {
        id: menu

        MenuItem {
            objectName: "call-file-always"
            text: `Always Save Files from ${card.sender}`
            onTriggered: card.chat.alwaysSave(card.item.file)
        }
    }
}
