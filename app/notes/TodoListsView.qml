import QtQuick
import QtQuick.Layouts
import velmo

// Shows to-do lists for editing.
Column {
    id: view

    required property Home home
    required property TodoLists lists
    readonly property bool own: lists.chat === ""

    spacing: 10

    RowLayout {
        width: parent.width

        Label {
            text: view.own ? "Your Lists" : "Lists"
            color: Theme.textSecondary
            font.pixelSize: Theme.Small
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
            Layout.fillWidth: true
        }
        IconButton {
            id: newList
            objectName: "new-list"
            text: "A new list of to-dos"
            symbol: "plus"
            size: 22
            onClicked: view.lists.addList()
        }
    }
    Repeater {
        id: blocks
        model: view.lists.lists
        onItemAdded: (index, item) => {
            // Position the new list now. Until then it covers the button above, whose tooltip would appear again.
            view.forceLayout();
            // Adding the first to-do creates the first list.
            if (first.hasKeyboard)
                item.takeKeyboard();
        }
        onItemRemoved: (index, item) => {
            if (item.hasKeyboard)
                newList.forceActiveFocus(Qt.TabFocusReason);
        }

        TodoListBlock {
            required property var item
            width: view.width
            home: view.home
            lists: view.lists
            list: item
            todoMenu: menu
            onDeletionAsked: {
                question.list = item;
                question.open();
            }
        }
    }
    TodoAdder {
        id: first
        visible: blocks.count === 0 && view.own
        width: parent.width
        lists: view.lists
        list: ""
    }
    Label {
        visible: blocks.count === 0 && !view.own
        width: parent.width
        text: "No lists here yet: add one, or right-click a message › Add as To-do."
        color: Theme.textSecondary
        font.pixelSize: Theme.Compact
        wrap: true
        Accessible.role: Accessible.StaticText
    }
    Hint {
        width: parent.width
        topPadding: 6
        text: "Only you see these. They stay on this device and are never sent."
    }
    TodoMenu {
        id: menu
    }
    ConfirmDialog {
        id: question

        property var list

        title: "Delete List"
        message: list?.title ? "Delete “" + Texts.inSentence(list.title) + "” and its to-dos?" : "Delete this list and its to-dos?"
        confirmText: "Delete List"
        onConfirmed: {
            view.lists.deleteList(list.id);
            close();
        }
    }
}
