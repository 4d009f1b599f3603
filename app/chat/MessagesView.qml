import QtQuick
import velmo

// The messages of the open chat.
Item {
    id: messages

    required property ChatView view
    readonly property alias list: rows
    property real topBefore: 0

    onYChanged: {
        rows.stayUnder(y - topBefore);
        topBefore = y;
    }

    MessageList {
        id: rows
        objectName: "messages"
        anchors.fill: parent
        model: messages.view.messages
        complete: messages.view.messages.complete
        delegate: MessageRow {
            view: messages.view
            list: rows
            hasMenu: (menu.made?.visible ?? false) && menu.made.item.id === item.id
        }
        Accessible.role: Accessible.List
        Accessible.name: "Messages"
        Keys.onReturnPressed: openCurrentMenu()
        Keys.onMenuPressed: openCurrentMenu()
        Keys.onPressed: event => {
            event.accepted = event.key === Qt.Key_F10 && event.modifiers & Qt.ShiftModifier;
            if (event.accepted)
                openCurrentMenu();
        }
        Keys.onSpacePressed: messages.view.selection.toggle(current.item)

        // The `MessageText` with the current selection.
        property Item marked

        // Only one text can be selected at a time, including those in text fields, because Ctrl+C copies the selection.
        function takeSelection(text) {
            const writing = Window.activeFocusItem;
            if (writing?.selectedText)
                writing.deselect();
            if (marked !== text)
                marked?.deselect();
            marked = text;
        }

        onPressed: marked?.deselect()

        function openCurrentMenu() {
            if (current)
                openMenu(current, 60, current.y + current.contentTop);
        }

        function openMenu(row, x, y) {
            if (!row || row.selecting)
                return;
            const opened = menu.content;
            opened.item = row.item;
            opened.selectedText = marked?.objectName === "text-" + row.item.id ? marked.selectedText : "";
            // Opens relative to the list, so that the menu doesn't move with its row when messages arrive.
            opened.popup(rows, x, y);
        }

        RightClick {
            // The handler also receives clicks on items that cover it.
            enabled: !messages.view.stickers.panelOpen
            onTapped: eventPoint => {
                const place = eventPoint.position;
                rows.openMenu(rows.itemAt(place.y), place.x, place.y);
            }
        }
        FingerScroll {
            onMoved: distance => rows.scrollBy(distance)
        }
    }
    Loader {
        active: !messages.view.messages.readable
        anchors.centerIn: parent
        width: Math.min(parent.width - 40, 360)
        sourceComponent: EmptyState {
            objectName: "unreadable"
            symbol: "circle-alert"
            title: "These messages can't be read"
            hint: "The data of this account is damaged, or its drive doesn't answer."
        }
    }
    ScrollBar {
        anchors.right: parent.right
        height: parent.height
        orientation: Qt.Vertical
        size: rows.pageSize
        position: rows.position
        onPositionChanged: {
            if (pressed)
                rows.scrollToPosition(position);
        }
    }
    // One toolbar for the row with the keyboard focus, and one for the row under the pointer.
    MessageToolbar {
        id: keyboardTools
        row: rows.visualFocus ? rows.current : null
        onReactionsWanted: reactions.content.openOver(row, y, true)
    }
    MessageToolbar {
        row: rows.hovered === keyboardTools.row ? null : rows.hovered
        onReactionsWanted: reactions.content.openOver(row, y, false)
    }
    OnDemand {
        id: reactions
        file: "QuickReactions"
        properties: ({ view: messages.view })
    }
    ActionHandler {
        action: ActionHandler.Copy
        enabled: (rows.marked?.selectedText ?? "") !== "" && !messages.Window.activeFocusItem?.selectedText
        onTriggered: messages.view.actions.copyText(rows.marked.selectedText)
    }
    OnDemand {
        id: endPoll

        ConfirmDialog {
            property var poll

            title: "End this poll?"
            message: "No one can vote after this, and everyone sees the final results."
            confirmText: "End Poll"
            onConfirmed: {
                messages.view.actions.endPoll(poll);
                close();
            }
        }
    }
    Connections {
        target: messages.view.actions
        function onPollEndWanted(item) {
            endPoll.content.poll = item;
            endPoll.content.open();
        }
    }
    // Closes the menu when its message has disappeared.
    Connections {
        target: messages.view.messages
        function onRowsRemoved() {
            if (menu.made?.visible && !messages.view.messages.has(menu.made.item.id))
                menu.made.close();
        }
    }
    OnDemand {
        id: menu
        file: "MessageMenu"
        properties: ({ view: messages.view })
    }
}
