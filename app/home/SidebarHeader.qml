import QtQuick
import QtQuick.Layouts
import velmo

// Shows the user and the button for new chats.
Item {
    id: header

    required property Home home
    readonly property AppModel app: home.app

    implicitHeight: Theme.HeaderHeight

    RowLayout {
        anchors.fill: parent
        anchors.leftMargin: 14
        anchors.rightMargin: 14
        spacing: 10

        Clickable {
            id: me
            objectName: "my-status"
            text: "Your status"
            tip: text
            radius: 15
            padding: 2
            onClicked: statusMenu.content.popup(me, 0, height + 4)

            contentItem: PersonAvatar {
                identity: header.app.account
                name: header.app.myName
                size: 26
                presence: header.app.myPresence
                showsOffline: true
                ring: Theme.sidebar
            }
        }
        ColumnLayout {
            spacing: 0

            Label {
                text: "Chats"
                font.pixelSize: Theme.Subtitle
                font.weight: Font.Bold
                Accessible.role: Accessible.Heading
                Layout.fillWidth: true
            }
            Label {
                visible: text !== ""
                text: header.app.myStatusLine
                color: Theme.textSecondary
                font.pixelSize: Theme.Small
                Layout.fillWidth: true
            }
        }
        IconButton {
            objectName: "todos-screen"
            text: "Your to-do lists, for each chat and your own (only you see them)"
            symbol: "list-checks"
            onClicked: header.home.togglePage(Home.Todos)
        }
        IconButton {
            objectName: "call-screen"
            text: "Call"
            symbol: "phone"
            onClicked: header.home.togglePage(Home.CallLink)
        }
        IconButton {
            id: newChat
            objectName: "new"
            text: "New"
            symbol: "square-pen"
            iconSize: 16
            onClicked: newMenu.content.popup(newChat, 0, height + 4)
        }
    }
    OnDemand {
        id: statusMenu
        file: "StatusMenu"
        properties: ({ home: header.home })
    }
    OnDemand {
        id: newMenu

        Menu {
            implicitWidth: 200

            MenuItem {
                objectName: "new-chat"
                text: "New Chat"
                symbol: "message-circle"
                onTriggered: header.home.openPage(Home.NewChat)
            }
            MenuItem {
                objectName: "new-secret-chat"
                text: "New Secret Chat"
                symbol: "lock"
                onTriggered: header.home.openPage(Home.NewSecretChat)
            }
            MenuItem {
                objectName: "new-group"
                text: "New Group"
                symbol: "users"
                onTriggered: header.home.openPage(Home.NewGroup)
            }
            MenuSeparator {}
            MenuItem {
                objectName: "add-contact"
                text: "Add Contact"
                symbol: "user-plus"
                onTriggered: header.home.openPage(Home.AddContact)
            }
        }
    }
}
