import QtQuick
import QtQuick.Templates as T
import velmo

// Rows of stickers or GIFs, with a title over each section. The grid is a single tab stop; the arrow keys move between
// the tiles.
ListView {
    id: grid

    required property StickerCollection collection
    required property int columns
    property real tileSize: 64
    // The distance from one tile to the next.
    readonly property real step: tileSize + 4
    // The column of the focused tile in the current row.
    property int place: 0

    signal chosen(var tile)
    signal menuWanted(var tile, Item button, point place)

    function tilesIn(row) {
        return row >= 0 && row < count ? model.data(model.index(row, 0), Qt.UserRole).count : 0;
    }
    // The next row with tiles in the direction `way` (1 or -1), or -1 if there is none.
    function nextRow(row, way) {
        do {
            row += way;
        } while (row >= 0 && row < count && tilesIn(row) === 0);
        return row < count ? row : -1;
    }
    // Makes the first tile at or after `row` the one that the Tab key reaches.
    function startAt(row) {
        if (tilesIn(row) > 0 && row === currentIndex)
            return;
        const next = tilesIn(row) > 0 ? row : nextRow(row, 1);
        currentIndex = next >= 0 ? next : nextRow(row, -1);
        place = 0;
    }
    function goTo(row, tile) {
        if (tilesIn(row) === 0)
            return;
        positionViewAtIndex(row, ListView.Contain);
        currentIndex = row;
        place = Math.max(0, Math.min(tile, tilesIn(row) - 1));
        currentItem.tileAt(place).forceActiveFocus(Qt.TabFocusReason);
    }
    function walk(way) {
        if (place + way >= 0 && place + way < tilesIn(currentIndex))
            goTo(currentIndex, place + way);
        else
            goTo(nextRow(currentIndex, way), way > 0 ? 0 : columns);
    }
    function takeFocus(reason) {
        const row = tilesIn(currentIndex) > 0 ? currentIndex : nextRow(-1, 1);
        if (row < 0)
            return;
        forceLayout();
        currentIndex = row;
        place = Math.min(place, tilesIn(row) - 1);
        const tile = currentItem.tileAt(place);
        tile.forceActiveFocus(reason);
        tile.focusReason = reason; // also when the tile already had the focus
    }

    // A hidden grid must give up the focus, or Enter would send a sticker that nobody sees.
    enabled: visible
    interactive: false
    clip: true
    reuseItems: true
    boundsBehavior: Flickable.StopAtBounds
    highlightFollowsCurrentItem: false
    keyNavigationEnabled: false
    T.ScrollBar.vertical: ScrollBar {}
    Accessible.role: Accessible.List

    Keys.onLeftPressed: walk(-1)
    Keys.onRightPressed: walk(1)
    Keys.onUpPressed: goTo(nextRow(currentIndex, -1), place)
    Keys.onDownPressed: goTo(nextRow(currentIndex, 1), place)
    Keys.onPressed: event => {
        const page = Math.max(1, Math.floor(height / step));
        const keys = new Map([[Qt.Key_Home, 0], [Qt.Key_End, count - 1],
            [Qt.Key_PageUp, Math.max(0, currentIndex - page)], [Qt.Key_PageDown, Math.min(count - 1, currentIndex + page)]]);
        event.accepted = keys.has(event.key);
        if (!event.accepted)
            return;
        const row = keys.get(event.key);
        goTo(tilesIn(row) > 0 ? row : nextRow(row, event.key === Qt.Key_End ? -1 : 1), place);
    }

    // The opaque background means that nothing below the tiles has to be redrawn while they scroll.
    delegate: Rectangle {
        id: line

        required property var item
        required property int index

        function tileAt(place) {
            return tiles.itemAt(place);
        }

        width: grid.columns * grid.step
        height: lines.height + 4
        color: Theme.page

        Column {
            id: lines
            spacing: 4

            Label {
                visible: text !== ""
                width: grid.width - 12
                height: 20
                text: line.item.heading
                color: Theme.textSecondary
                font.pixelSize: Theme.Small
                font.weight: Font.DemiBold
                verticalAlignment: Text.AlignBottom
                Accessible.role: Accessible.Heading
            }
            Row {
                spacing: 4

                Repeater {
                    id: tiles
                    model: grid.columns
                    delegate: TileButton {
                        required property int index

                        collection: grid.collection
                        tile: line.item.tile(index)
                        size: grid.tileSize
                        focusPolicy: (line.ListView.isCurrentItem && Math.min(grid.place, line.item.count - 1) === index) || activeFocus ? Qt.TabFocus : Qt.NoFocus
                        onClicked: grid.chosen(tile)
                        onMenuRequested: place => grid.menuWanted(tile, this, place)
                    }
                }
            }
        }
    }

    WheelScroll {
        view: grid
    }
}
