import QtQuick
import velmo

// The menu for a to-do. All to-dos share one, since a menu for each would make a long list slow to open.
Menu {
    id: menu

    property var row: null // a TodoItem

    function openFor(item, x, y) {
        row = item;
        popup(item, x, y);
    }

    MenuItem {
        objectName: "todo-show-message"
        visible: Boolean(menu.row?.todo.message)
        text: "Show Message"
        symbol: "message-square-text"
        onTriggered: menu.row.showMessage()
    }
    MenuItem {
        objectName: "todo-delete"
        text: "Delete"
        symbol: "trash"
        destructive: true
        onTriggered: menu.row.lists.remove(menu.row.todo.id)
    }
    MenuItem {
        objectName: "todo-delete-done"
        text: "Delete Checked Ones"
        symbol: "list-checks"
        destructive: true
        onTriggered: menu.row.lists.deleteDone(menu.row.list)
    }
}
