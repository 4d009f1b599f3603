import QtQuick
import QtQuick.Layouts
import velmo

// A to-do list: its title, its to-dos, and a field for adding one.
Column {
    id: block

    required property Home home
    required property TodoLists lists
    required property var list
    required property TodoMenu todoMenu
    readonly property bool hasKeyboard: more.activeFocus

    signal deletionAsked()

    function takeKeyboard() { adder.takeKeyboard(); }

    spacing: 2

    RowLayout {
        width: parent.width
        spacing: 6

        Label {
            visible: !title.active
            text: block.list.title || "Untitled list"
            color: block.list.title ? Theme.text : Theme.textSecondary
            font.pixelSize: 14
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
            Layout.fillWidth: true
        }
        TodoEdit {
            id: title
            lists: block.lists
            edited: block.list.id
            value: block.list.title
            hint: "List name"
            Layout.fillWidth: true
            onEnded: adder.takeKeyboard()
        }
        IconButton {
            id: more
            objectName: "list-menu-" + block.list.id
            text: "More"
            symbol: "ellipsis"
            size: 22
            iconSize: 14
            Accessible.description: block.list.title
            onClicked: menu.popup(more, 0, height + 2)
        }
    }
    Repeater {
        model: block.list.todos
        onItemRemoved: (index, item) => {
            if (item.hasKeyboard)
                adder.takeKeyboard();
        }

        TodoItem {
            required property var item
            width: block.width
            home: block.home
            lists: block.lists
            list: block.list.id
            todo: item
            menu: block.todoMenu
        }
    }
    TodoAdder {
        id: adder
        width: parent.width
        lists: block.lists
        list: block.list.id
    }
    Menu {
        id: menu

        MenuItem {
            objectName: "list-rename"
            text: "Rename"
            symbol: "pencil"
            onTriggered: block.lists.edit(block.list.id)
        }
        MenuItem {
            objectName: "list-delete"
            text: "Delete List"
            symbol: "trash"
            destructive: true
            onTriggered: block.deletionAsked()
        }
    }
}
