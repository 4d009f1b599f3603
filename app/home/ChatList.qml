import QtQuick
import velmo

// Lists the chats, below a row that leads to the contact requests.
RowsView {
    id: list
    objectName: "chats"

    required property Home home
    // A chat stays selected while its info page is open.
    readonly property string selectedChat: home.page === Home.Info ? home.chat : home.visibleChat

    Accessible.name: "Chats"
    model: home.chatRows
    reuseItems: true
    delegate: SidebarRow {
        required property int index

        // While a row waits to be reused, nothing may find it.
        ListView.onPooled: visible = false
        ListView.onReused: visible = true
        width: list.width
        selected: isChat ? item.chat === list.selectedChat : list.home.page === Home.Requests
        onClicked: {
            list.currentIndex = index;
            if (isChat)
                list.home.openChat(item.chat);
            else
                list.home.togglePage(Home.Requests);
        }
        onMenuRequested: (button, place) => {
            if (isChat)
                menu.open(item, button, place);
        }
    }

    Connections {
        target: list.home
        function onChatOpened() {
            const row = list.home.rowOfChat(list.home.chat);
            if (row < 0)
                return;
            list.currentIndex = row;
            list.positionViewAtIndex(row, ListView.Contain);
        }
    }
    Menu {
        id: menu

        // The chat as shown when the menu opened.
        property var chat

        function open(chat, button, place) {
            menu.chat = chat;
            popup(button, place.x, place.y);
        }

        MenuItem {
            objectName: "mute"
            text: menu.chat?.muted ? "Unmute" : "Mute"
            symbol: menu.chat?.muted ? "bell" : "bell-off"
            onTriggered: list.home.app.setMuted(menu.chat.chat, !menu.chat.muted)
        }
        MenuSeparator {}
        MenuItem {
            objectName: "delete-chat"
            text: "Delete Chat…"
            symbol: "trash"
            onTriggered: {
                deleteChat.chat = menu.chat.chat;
                deleteChat.open();
            }
        }
        MenuItem {
            objectName: "delete-contact"
            visible: (menu.chat?.contact ?? "") !== ""
            text: "Delete Contact…"
            symbol: "user-round-x"
            onTriggered: {
                deleteContact.account = menu.chat.contact;
                deleteContact.name = menu.chat.title;
                deleteContact.open();
            }
        }
    }
    DeleteChatDialog {
        id: deleteChat
        app: list.home.app
    }
    DeleteContactDialog {
        id: deleteContact
        app: list.home.app
    }
}
