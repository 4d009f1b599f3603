import QtQuick
import QtQuick.Templates as T
import velmo

// What can be done with a message. It keeps the message as it was when the menu opened.
Menu {
    id: menu

    required property ChatView view
    property var item
    // The part of its text that is selected.
    property string selectedText
    // Nobody hears of what somebody does who has left the group.
    readonly property bool isHeard: !view.group.left

    objectName: "context-menu-msg-" + (item?.id ?? "")
    implicitWidth: 230

    T.MenuItem {
        id: reactions

        text: "React"
        implicitHeight: 36
        Keys.forwardTo: [emojis]

        contentItem: ReactionRow {
            id: emojis
            item: menu.item
            nameOf: (emoji, index) => "me-" + index
            showsFocus: reactions.highlighted && reactions.visualFocus
            onPicked: emoji => {
                menu.view.actions.react(menu.item, emoji);
                menu.close();
            }
        }
    }
    MenuSeparator {}
    MenuItem {
        objectName: "menu-reply"
        visible: menu.isHeard && (menu.item?.canReply ?? false)
        text: "Reply"
        symbol: "reply"
        onTriggered: menu.view.composer.reply(menu.item)
    }
    MenuItem {
        objectName: "menu-edit"
        visible: menu.isHeard && !menu.view.secret && (menu.item?.canEdit ?? false)
        text: "Edit"
        symbol: "pencil"
        onTriggered: menu.view.composer.edit(menu.item)
    }
    MenuItem {
        objectName: "menu-retract-vote"
        visible: menu.isHeard && (menu.item?.poll?.canRetract ?? false)
        text: "Retract Vote"
        symbol: "undo-2"
        onTriggered: menu.view.actions.retractVote(menu.item)
    }
    MenuItem {
        objectName: "menu-end-poll"
        visible: menu.isHeard && (menu.item?.poll?.canEnd ?? false)
        text: "End Poll"
        symbol: "circle-x"
        onTriggered: menu.view.actions.pollEndWanted(menu.item)
    }
    MenuItem {
        objectName: "menu-copy"
        visible: menu.item?.canCopy ?? false
        text: "Copy"
        symbol: "copy"
        onTriggered: menu.selectedText !== "" ? menu.view.actions.copyText(menu.selectedText) : menu.view.actions.copy(menu.item)
    }
    MenuItem {
        objectName: "menu-todo"
        text: "Add as To-do"
        symbol: "list-todo"
        onTriggered: menu.view.actions.addAsTodo(menu.item)
    }
    MenuSeparator {}
    MenuItem {
        objectName: "menu-select"
        text: "Select"
        symbol: "square-check"
        onTriggered: menu.view.selection.start(menu.item)
    }
    MenuItem {
        objectName: "menu-delete"
        text: "Delete for Me"
        symbol: "trash"
        destructive: true
        onTriggered: menu.view.actions.remove(menu.item)
    }
    MenuItem {
        objectName: "menu-delete-for-everyone"
        visible: menu.isHeard && (menu.item?.mine ?? false)
        text: "Delete for Everyone"
        symbol: "trash"
        destructive: true
        onTriggered: menu.view.actions.removeForEveryone(menu.item)
    }
}
