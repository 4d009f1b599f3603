import QtQuick
import QtQuick.Templates as T
import velmo

// A list of rows that scrolls. The Tab key stops at it once, and the arrow keys go through its rows. Each row has
//     focusPolicy: ListView.isCurrentItem || activeFocus ? Qt.TabFocus : Qt.NoFocus
ListView {
    id: list

    function goTo(row) {
        const next = Math.max(0, Math.min(row, count - 1));
        positionViewAtIndex(next, ListView.Contain);
        itemAtIndex(next).forceActiveFocus(Qt.TabFocusReason);
        currentIndex = next;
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
