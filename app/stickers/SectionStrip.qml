import QtQuick
import velmo

// A row of buttons, one for each section of the stickers. The arrow keys move between them.
ListView {
    id: strip

    required property StickerCollection collection

    signal chosen(int row)

    function goTo(place) {
        currentIndex = Math.max(0, Math.min(place, count - 1));
        positionViewAtIndex(currentIndex, ListView.Contain);
        currentItem.forceActiveFocus(Qt.TabFocusReason);
    }

    function scrollBy(way) {
        const end = originX + Math.max(0, contentWidth - width);
        contentX = Math.max(originX, Math.min(contentX - way, end));
    }

    orientation: ListView.Horizontal
    interactive: false
    clip: true
    spacing: 2
    boundsBehavior: Flickable.StopAtBounds
    highlightFollowsCurrentItem: false
    keyNavigationEnabled: false
    Accessible.role: Accessible.List
    Accessible.name: "Sticker sets"
    onCountChanged: {
        if (currentIndex < 0 && count > 0)
            currentIndex = 0;
    }
    Keys.onLeftPressed: goTo(currentIndex - 1)
    Keys.onRightPressed: goTo(currentIndex + 1)

    delegate: Clickable {
        id: button

        required property var item
        required property int index

        objectName: "strip-" + index
        text: item.title
        tip: item.title
        width: 30
        height: 30
        focusPolicy: ListView.isCurrentItem || activeFocus ? Qt.TabFocus : Qt.NoFocus
        onClicked: strip.chosen(item.row)

        contentItem: Item {
            StickerImage {
                id: picture
                anchors.centerIn: parent
                width: 24
                height: 24
                whole: true
                pictures: strip.collection.pictures
                tile: button.item.recent ? undefined : button.item.tile
            }
            Icon {
                visible: !picture.loaded
                anchors.centerIn: parent
                name: button.item.recent ? "clock" : "face-slightly-smiling"
                size: 16
                color: Theme.textSecondary
            }
        }
    }

    WheelHandler {
        target: null
        acceptedDevices: PointerDevice.Mouse | PointerDevice.TouchPad
        onWheel: event => strip.scrollBy(0.6 * (event.angleDelta.x !== 0 ? event.angleDelta.x : event.angleDelta.y))
    }
    FingerScroll {
        parent: strip
        sideways: true
        onMoved: distance => strip.scrollBy(distance)
    }
}
