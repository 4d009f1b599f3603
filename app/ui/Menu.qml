import QtQuick
import QtQuick.Templates as T
import velmo

// A menu of MenuItems, MenuSeparators and further Menus. `popup(item, x, y)` opens it at a place of an item, and
// `openAbove(item)` over it, however tall it becomes.
T.Menu {
    id: control

    // Where it lies in another menu: the icon and the small second line of its entry there.
    property string symbol
    property string caption
    // A menu may open over a pointer at rest. That chooses nothing before it moves.
    property bool followsPointer: false
    property var pointerAtRest: null

    function openAbove(item) {
        parent = item;
        x = 0;
        y = Qt.binding(() => -height - 6);
        open();
    }

    // The way up begins at the end.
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
    // The arrow keys pass over what isn't shown.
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
        // A list knows only the heights of its rows, so each row is asked for its width.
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
