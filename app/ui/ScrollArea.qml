import QtQuick
import QtQuick.Templates as T
import velmo

// Scrolls content that may be taller than the area, and keeps the item with the keyboard focus in view.
Flickable {
    id: area

    readonly property Item focused: Window.activeFocusItem

    contentHeight: contentItem.childrenRect.height
    interactive: false
    clip: true
    boundsBehavior: Flickable.StopAtBounds
    T.ScrollBar.vertical: ScrollBar {}

    function isInside(item) {
        while (item && item !== contentItem)
            item = item.parent;
        return item !== null;
    }

    // Scrolls just far enough to show an item of the content.
    function show(item) {
        const top = item.mapToItem(contentItem, 0, 0).y;
        const room = 12;
        if (top - room < contentY)
            wheel.scrollTo(top - room);
        else if (top + item.height + room > contentY + height)
            wheel.scrollTo(top + item.height + room - height);
    }

    // The position of the focused item when it was last scrolled into view.
    property real focusedTop: 0
    function follow() {
        show(focused);
        focusedTop = focused.mapToItem(contentItem, 0, 0).y;
    }

    // The popup that contains an item, or else the window's content.
    function layerOf(item) {
        while (item.parent && item.parent !== T.Overlay.overlay)
            item = item.parent;
        return item;
    }

    // The item in this area that had the focus last, until the focus moves elsewhere in the same layer. When the window
    // becomes active or a dialog closes, this item gets the focus back. Nothing scrolls then, or the next click would
    // hit something else.
    property Item lastFocused
    onFocusedChanged: {
        if (!focused)
            return;
        if (isInside(focused)) {
            if (focused !== lastFocused)
                follow();
            lastFocused = focused;
        } else if (focused.activeFocusOnTab && layerOf(focused) === layerOf(area)) {
            lastFocused = null;
        }
    }
    // The focused item may move, like the line for adding another entry. If the user has scrolled away from it, the
    // view stays where it is.
    onContentHeightChanged: {
        if (focused && isInside(focused) && focusedTop >= contentY && focusedTop <= contentY + height)
            follow();
    }

    WheelScroll {
        id: wheel
        view: area
    }
}
