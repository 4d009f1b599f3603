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
        Keys.onReturnPressed: openMenu(current, Qt.point(60, current.contentTop))
        Keys.onMenuPressed: openMenu(current, Qt.point(60, current.contentTop))
        Keys.onSpacePressed: messages.view.selection.toggle(current.item)

        function openMenu(row, place) {
            if (row && !row.item.isNote && !row.selecting)
                menu.openAt(row, place);
        }

        TapHandler {
            acceptedButtons: Qt.RightButton
            onTapped: eventPoint => {
                const row = rows.itemAt(eventPoint.position.y);
                rows.openMenu(row, row?.mapFromItem(rows, eventPoint.position));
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
