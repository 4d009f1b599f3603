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
    cacheBuffer: 0 // rows out of view would be made before the window first shows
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
                menu.content.open(item, button, place);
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
    OnDemand {
        id: menu

        Menu {
            id: entries

            // The chat as shown when the menu opened.
            property var chat

            function open(chat, button, place) {
                entries.chat = chat;
                popup(button, place.x, place.y);
            }

            MenuItem {
                objectName: "mute"
                text: entries.chat?.muted ? "Unmute" : "Mute"
                symbol: entries.chat?.muted ? "bell" : "bell-off"
                onTriggered: list.home.app.setMuted(entries.chat.chat, !entries.chat.muted)
            }
            MenuSeparator {}
            MenuItem {
                objectName: "delete-chat"
                text: "Delete Chat…"
                symbol: "trash"
                onTriggered: {
                    deleteChat.content.chat = entries.chat.chat;
                    deleteChat.content.open();
                }
            }
            MenuItem {
                objectName: "delete-contact"
                visible: (entries.chat?.contact ?? "") !== ""
                text: "Delete Contact…"
                symbol: "user-round-x"
                onTriggered: {
                    const dialog = deleteContact.content;
                    dialog.account = entries.chat.contact;
                    dialog.name = entries.chat.title;
                    dialog.open();
                }
            }
        }
    }
    OnDemand {
        id: deleteChat
        file: "DeleteChatDialog"
        properties: ({ app: list.home.app })
    }
    OnDemand {
        id: deleteContact
        file: "DeleteContactDialog"
        properties: ({ app: list.home.app })
    }
}
