import QtQuick
import velmo

// Shows all to-do lists: the user's own and those of each chat.
Page {
    id: page

    required property Home home

    readonly property ChatTodos todos: ChatTodos { app: page.home.app }

    objectName: "todos-page"
    title: "To-dos"
    buttons: TextButton {
        objectName: "todos-close"
        text: "Close"
        onClicked: page.home.closePage()
    }

    Section {
        Item {
            width: parent.width
            height: own.height + 20

            TodoListsView {
                id: own
                x: 12
                y: 10
                width: parent.width - 24
                home: page.home
                lists: TodoLists {
                    app: page.home.app
                    chat: ""
                }
            }
        }
    }
    Label {
        visible: page.todos.empty
        width: parent.width
        text: "A chat's own lists: in the chat, click its notes button, or right-click a message › Add as To-do."
        color: Theme.textSecondary
        font.pixelSize: Theme.Compact
        wrap: true
        Accessible.role: Accessible.StaticText
    }
    Column {
        width: parent.width
        spacing: 2

        Repeater {
            model: page.todos.rows
            // Moves the keyboard focus to the next row.
            onItemRemoved: (index, item) => {
                if (item.activeFocus)
                    itemAt(Math.min(index, count - 1))?.nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason);
            }

            ChatTodoLine {
                required property var item
                width: parent.width
                home: page.home
                todos: page.todos
                line: item
                onMenuAsked: (place, x, y) => {
                    menu.todo = item.id;
                    menu.popup(place, x, y);
                }
            }
        }
    }
    Menu {
        id: menu

        property string todo

        MenuItem {
            objectName: "todos-delete"
            text: "Delete"
            symbol: "trash"
            destructive: true
            onTriggered: page.todos.remove(menu.todo)
        }
    }
}
