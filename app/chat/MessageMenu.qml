import QtQuick
import QtQuick.Templates as T
import velmo

// Actions for a message, or for a note such as a missed call. The menu keeps the message as it was when the menu
// opened.
Menu {
    id: menu

    required property ChatView view
    property var item
    // The selected part of the message's text.
    property string selectedText
    readonly property bool isEvent: item?.isEvent ?? false
    // Whether others would see what the user does with the message: events stay here, and nobody hears from people
    // who have left the group.
    readonly property bool isHeard: !view.group.left && !isEvent

    // Files can't be taken out of a secret chat.
    readonly property bool canTakeFile: !view.secret && (item?.file?.here ?? false)
    readonly property bool canFetchFile: item?.file?.fetchable ?? false

    // Whether the message is a GIF that the user has saved.
    property bool hasGif: false

    onAboutToShow: hasGif = item.file?.mime === "image/gif" && view.stickers.isSaved(item.file)
    objectName: "context-menu-msg-" + (item?.id ?? "")
    implicitWidth: 230

    T.MenuItem {
        id: reactions

        visible: menu.isHeard
        text: "React"
        implicitHeight: visible ? 36 : 0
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
    MenuSeparator {
        visible: menu.isHeard
    }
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
        objectName: "menu-forward"
        visible: !menu.view.secret && (menu.item?.canForward ?? false)
        text: "Forward"
        symbol: "forward"
        onTriggered: menu.view.home.openPage(Home.Forward, menu.item.id)
    }
    MenuItem {
        objectName: "menu-copy"
        visible: !menu.isEvent && (menu.item?.canCopy ?? false)
        text: "Copy"
        symbol: "copy"
        onTriggered: menu.selectedText !== "" ? menu.view.actions.copyText(menu.selectedText) : menu.view.actions.copy(menu.item)
    }
    MenuItem {
        objectName: "menu-sticker-set"
        visible: (menu.item?.file?.stickerSet ?? "") !== ""
        text: "View Sticker Set"
        symbol: "layout-dashboard"
        onTriggered: menu.view.stickers.openSet(menu.item)
    }
    MenuItem {
        objectName: "menu-gif"
        visible: menu.canTakeFile && menu.item.file.mime === "image/gif"
        text: menu.hasGif ? "Remove from My GIFs" : "Save GIF"
        symbol: menu.hasGif ? "circle-minus" : "circle-plus"
        onTriggered: menu.view.stickers.toggleSaved(menu.item.file)
    }
    MenuItem {
        objectName: "menu-todo"
        visible: !menu.isEvent
        text: "Add as To-do"
        symbol: "list-todo"
        onTriggered: menu.view.actions.addAsTodo(menu.item)
    }
    MenuSeparator {
        visible: menu.canTakeFile || menu.canFetchFile
    }
    MenuItem {
        objectName: "menu-copy-image"
        visible: menu.canTakeFile && menu.item.content === Content.Picture
        text: "Copy Image"
        symbol: "image"
        onTriggered: menu.view.files.copyPicture(menu.item.file)
    }
    MenuItem {
        objectName: "menu-open"
        visible: menu.canTakeFile
        text: "Open"
        symbol: "external-link"
        onTriggered: menu.view.files.open(menu.item.file)
    }
    MenuItem {
        objectName: "menu-show"
        visible: menu.canTakeFile
        text: "Show in Folder"
        symbol: "folder"
        onTriggered: menu.view.files.showInFolder(menu.item.file)
    }
    MenuItem {
        objectName: "menu-save"
        visible: menu.canTakeFile
        text: "Save As…"
        symbol: "download"
        onTriggered: menu.view.files.saveAs(menu.item.file)
    }
    MenuItem {
        objectName: "menu-fetch"
        visible: menu.canFetchFile
        text: menu.item?.file?.failed ? "Try Again" : "Download"
        symbol: "circle-arrow-down"
        onTriggered: menu.view.files.fetch(menu.item.file)
    }
    MenuSeparator {
        visible: !menu.isEvent
    }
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
