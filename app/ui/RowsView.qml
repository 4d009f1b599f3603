import QtQuick
import QtQuick.Templates as T
import velmo

// A scrolling list of rows. The Tab key stops at it once, and the arrow keys move between its rows. Each row needs
//     focusPolicy: ListView.isCurrentItem || activeFocus ? Qt.TabFocus : Qt.NoFocus
ListView {
    id: list

    function goTo(row) {
        const next = Math.max(0, Math.min(row, count - 1));
        positionViewAtIndex(next, ListView.Contain);
        itemAtIndex(next).forceActiveFocus(Qt.TabFocusReason);
        currentIndex = next;
    }

    // When the row with the focus is removed, the focus moves to the same button in the next row. If there is none, no
    // button gets it: a second Enter must not decide about somebody else.
    function stayAt(kind) {
        forceLayout();
        const button = currentItem && findButton(currentItem, kind);
        (button ?? parent).forceActiveFocus(Qt.TabFocusReason);
    }
    function findButton(item, kind) {
        if (!item.visible)
            return null;
        if (item.objectName.startsWith(kind + "-"))
            return item;
        for (let i = 0; i < item.children.length; ++i) {
            const found = findButton(item.children[i], kind);
            if (found)
                return found;
        }
        return null;
    }
    Connections {
        target: list.model
        function onRowsAboutToBeRemoved(parent, first, last) {
            if (list.activeFocus && first <= list.currentIndex && list.currentIndex <= last)
                Qt.callLater(list.stayAt, list.Window.activeFocusItem.objectName.split("-")[0]);
        }
    }

    interactive: false
    clip: true
    boundsBehavior: Flickable.StopAtBounds
    highlightFollowsCurrentItem: false
    keyNavigationEnabled: false
    T.ScrollBar.vertical: ScrollBar {}
    Accessible.role: Accessible.List

    onCountChanged: {
        if (currentIndex < 0 && count > 0)
            currentIndex = 0;
    }
    Keys.onUpPressed: goTo(currentIndex - 1)
    Keys.onDownPressed: goTo(currentIndex + 1)
    Keys.onPressed: event => {
        const page = Math.max(1, Math.floor(height / (contentHeight / count)));
        const target = event.key === Qt.Key_Home ? 0 : event.key === Qt.Key_End ? count - 1
            : event.key === Qt.Key_PageUp ? currentIndex - page : event.key === Qt.Key_PageDown ? currentIndex + page : -1;
        event.accepted = target >= 0 || event.key === Qt.Key_PageUp;
        if (event.accepted)
            goTo(target);
    }

    WheelScroll {
        view: list
    }
}
