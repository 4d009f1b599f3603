import QtQuick
import QtQuick.Templates as T
import velmo

// A menu of MenuItems, MenuSeparators and submenus. `popup(item, x, y)` opens it at a place in an item, and
// `openAbove(item)` above the item, however tall the menu becomes.
T.Menu {
    id: control

    // For a submenu: the icon and the small second line of its entry in the parent menu.
    property string symbol
    property string caption
    // A menu may open under a resting pointer, which mustn't select anything until it moves.
    property bool followsPointer: false
    property var pointerAtRest: null

    function openAbove(item) {
        parent = item;
        x = 0;
        y = Qt.binding(() => -height - 6);
        open();
    }

    // The Up key starts at the last entry.
    function goToLast() {
        for (let row = count - 1; row >= 0; --row) {
            const item = itemAt(row);
            if (item instanceof T.MenuItem && item.visible && item.enabled)
                return currentIndex = row;
        }
    }

    implicitWidth: Math.max(contentItem.widest + leftPadding + rightPadding, 160)
    implicitHeight: contentHeight + topPadding + bottomPadding
    padding: 5
    margins: 6
    overlap: 1
    onAboutToShow: {
        followsPointer = false;
        pointerAtRest = null;
    }
    // Makes the arrow keys skip hidden entries.
    onOpened: {
        for (let row = 0; row < count; ++row) {
            const item = itemAt(row);
            if (item instanceof T.MenuItem && !item.activeFocus)
                item.activeFocusOnTab = item.visible;
        }
    }
    delegate: MenuItem {
        objectName: subMenu?.objectName ?? ""
    }

    contentItem: ListView {
        // The list only knows the heights of its rows, so their widths are compared here.
        readonly property real widest: {
            let width = 0;
            for (let row = 0; row < control.count; ++row)
                width = Math.max(width, control.itemAt(row).implicitWidth);
            return width;
        }
        implicitHeight: contentHeight
        model: control.contentModel
        interactive: false
        clip: true
        currentIndex: control.currentIndex
        highlightMoveDuration: 0
        focus: true
        Keys.onUpPressed: event => {
            event.accepted = control.currentIndex < 0;
            if (event.accepted)
                control.goToLast();
        }

        HoverHandler {
            onPointChanged: {
                if (!hovered)
                    return;
                if (control.pointerAtRest === null)
                    control.pointerAtRest = point.scenePosition;
                else if (point.scenePosition !== control.pointerAtRest)
                    control.followsPointer = true;
            }
        }
    }
    background: FloatingFace {}
}
