import QtQuick
import velmo

// The messages of the open chat.
Item {
    id: messages

    required property ChatView view
    readonly property alias list: rows

    MessageList {
        id: rows
        objectName: "messages"
        anchors.fill: parent
        model: messages.view.messages
        complete: messages.view.messages.complete
        delegate: MessageRow {
            view: messages.view
            list: rows
            hasMenu: menu.visible && menu.item.id === item.id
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

        function openCurrentMenu() {
            if (current)
                openMenu(current, 60, current.y + current.contentTop);
        }

        function openMenu(row, x, y) {
            if (!row || row.item.isNote || row.selecting)
                return;
            menu.item = row.item;
            // It stays where it is when messages come in and its row moves.
            menu.popup(rows, x, y);
        }

        TapHandler {
            acceptedButtons: Qt.RightButton
            onTapped: eventPoint => {
                const place = eventPoint.position;
                rows.openMenu(rows.itemAt(place.y), place.x, place.y);
            }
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
    MessageToolbar {
        row: rows.hovered
        onReactionsWanted: reactions.openOver(row)
    }
    QuickReactions {
        id: reactions
        view: messages.view
    }
    MessageMenu {
        id: menu
        view: messages.view
    }
}
