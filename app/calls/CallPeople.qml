import QtQuick
import velmo

// Everybody in the call. Their tiles fill the area, form a row below a shared screen, or one of them is enlarged. The
// same tiles are used in every layout, so that no video is interrupted when somebody joins or shares something.
Item {
    id: people

    required property RunningCall call
    required property color ground
    // Space kept free above and below the tiles.
    required property real topRoom
    required property real bottomRoom
    readonly property CallStage stage: call.stage
    readonly property bool enlarged: stage.largePeer !== ""
    readonly property bool withScreen: stage.screen !== "" && (!enlarged || stage.largeScreen)
    readonly property size room: Qt.size(Math.max(1, width - 32), Math.max(1, height - topRoom - bottomRoom))
    readonly property bool hasRow: withScreen && !enlarged && height >= 560
    readonly property int tileGap: 10

    Loader {
        id: screen
        active: people.stage.screen !== ""
        visible: people.withScreen
        x: people.enlarged ? 0 : 12
        y: people.enlarged ? 0 : people.topRoom
        width: people.width - 2 * x
        height: people.enlarged ? people.height : Math.max(80, people.room.height - (people.hasRow ? 110 : 0))
        sourceComponent: SharedScreen {
            call: people.call
            enlarged: people.enlarged
        }
    }
    Flickable {
        id: area
        objectName: "call-strip"
        visible: !people.withScreen || people.hasRow
        x: 0
        y: people.enlarged ? 0 : people.hasRow ? screen.y + screen.height + people.tileGap : people.topRoom
        width: people.width
        height: people.enlarged ? people.height : people.hasRow ? 100 : people.room.height
        contentWidth: people.hasRow ? Math.max(width, tiles.count * 160 + 14) : width
        contentHeight: people.enlarged || people.hasRow ? height
            : Math.max(height, people.stage.heightOf(tiles.count, people.room, people.call.state.server))
        interactive: false
        clip: contentWidth > width || contentHeight > height
        boundsBehavior: Flickable.StopAtBounds
        onContentHeightChanged: returnToBounds()
        onContentWidthChanged: returnToBounds()

        WheelHandler {
            enabled: area.clip
            target: null
            acceptedDevices: PointerDevice.Mouse | PointerDevice.TouchPad
            onWheel: event => area.scrollBy(-event.angleDelta.y - event.angleDelta.x)
        }
        FingerScroll {
            parent: area
            enabled: area.clip
            sideways: people.hasRow
            onMoved: distance => area.scrollBy(-distance)
        }
        function scrollBy(distance) {
            contentX = Math.max(0, Math.min(contentX + distance, contentWidth - width));
            contentY = Math.max(0, Math.min(contentY + distance, contentHeight - height));
        }
        // Scrolls the focused tile into view.
        function show(tile) {
            contentX = Math.max(tile.x + tile.width - width, Math.min(contentX, tile.x), 0);
            contentY = Math.max(tile.y + tile.height - height, Math.min(contentY, tile.y), 0);
        }

        Repeater {
            id: tiles
            model: people.call.tiles

            PersonTile {
                id: tile

                readonly property bool large: people.enlarged && !people.stage.largeScreen
                    && item.peer === people.stage.largePeer
                readonly property rect place: {
                    if (large)
                        return Qt.rect(0, 0, area.width, area.height);
                    if (people.hasRow) {
                        const start = (area.contentWidth - tiles.count * 160 + people.tileGap) / 2;
                        return Qt.rect(start + index * 160, 0, 150, 100);
                    }
                    const place = people.stage.placeOf(index, tiles.count, people.room, people.call.state.server);
                    // Rounded to whole pixels, because fractions would leave a thin line at the round corners.
                    return Qt.rect(Math.round(place.x + 16), Math.round(place.y), Math.floor(place.width),
                        Math.floor(place.height));
                }

                visible: !people.enlarged || large
                onFocused: area.show(tile)
                mode: large ? PersonTile.Large : people.hasRow ? PersonTile.Small : PersonTile.Shared
                call: people.call
                ground: people.ground
                x: place.x
                y: place.y
                width: place.width
                height: place.height
            }
        }
    }
}
