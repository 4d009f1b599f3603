import QtQuick
import velmo

// A sticker or a saved GIF in a grid. It stands still; a GIF moves under the pointer.
ListRow {
    id: button

    required property StickerCollection collection
    // A StickerTile; undefined where the line has none.
    required property var tile
    required property real size

    readonly property bool isGif: tile !== undefined && tile.set === ""
    readonly property int gap: isGif ? 0 : 6

    objectName: tile?.name ?? ""
    visible: tile !== undefined
    text: isGif ? "GIF" : "Sticker " + (tile?.emoji ?? "")
    tip: tile?.emoji ?? ""
    width: size
    height: size
    horizontalPadding: 0
    verticalPadding: 0
    radius: isGif ? 8 : 10
    color: Theme.fillFaint
    hoverColor: Theme.fill

    contentItem: Item {
        StickerImage {
            id: picture
            anchors.fill: parent
            anchors.margins: button.gap
            whole: !button.isGif
            radius: 8
            pictures: button.collection.pictures
            tile: button.tile
            moving: button.isGif && button.hovered
        }
        Rectangle {
            visible: !picture.loaded
            anchors.fill: picture
            radius: 8
            color: Theme.fillFaint
        }
        Loader {
            active: button.isGif
            anchors.fill: parent
            sourceComponent: Item {
                Rectangle {
                    x: 4
                    y: parent.height - height - 4
                    width: badge.width + 6
                    height: badge.height
                    radius: 3
                    color: Qt.rgba(0, 0, 0, 0.45)

                    Label {
                        id: badge
                        x: 3
                        text: "GIF"
                        color: "white"
                        font.pixelSize: 9
                        font.weight: Font.Bold
                    }
                }
                FocusRing {
                    visible: button.hovered || button.visualFocus
                    anchors.fill: parent
                    radius: button.radius
                }
            }
        }
    }
}
