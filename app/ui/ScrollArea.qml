import QtQuick
import QtQuick.Templates as T
import velmo

// Content that may be taller than its place. It follows the keyboard's focus.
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

    // Scrolls as little as needed for an item in the content to be seen.
    function show(item) {
        const top = item.mapToItem(contentItem, 0, 0).y;
        const room = 12;
        if (top - room < contentY)
            wheel.scrollTo(top - room);
        else if (top + item.height + room > contentY + height)
            wheel.scrollTo(top + item.height + room - height);
    }

    // Where it was when it was last brought into view.
    property real focusedTop: 0
    function follow() {
        show(focused);
        focusedTop = focused.mapToItem(contentItem, 0, 0).y;
    }

    // The popup that an item lies in, or else the window's content.
    function layerOf(item) {
        while (item.parent && item.parent !== T.Overlay.overlay)
            item = item.parent;
        return item;
    }

    // Where the keyboard was last, until it goes to something beside the page. The window gives it back when it becomes
    // active, and so does a dialog that closes: nothing moves then, or the next click would press something else.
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
    // It may move, as the line for the next entry does. Whoever has scrolled away from it stays where they are.
    onContentHeightChanged: {
        if (focused && isInside(focused) && focusedTop >= contentY && focusedTop <= contentY + height)
            follow();
    }

    WheelScroll {
        id: wheel
        view: area
    }
}
