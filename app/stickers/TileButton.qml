import QtQuick
import velmo

// A sticker or a saved GIF in a grid. GIFs only play under the pointer.
ListRow {
    id: button

    required property StickerCollection collection
    // A StickerTile, or undefined if the row has no tile here.
    required property var tile
    required property real size

    readonly property bool isGif: tile !== undefined && tile.set === ""

    objectName: tile?.name ?? ""
    visible: tile !== undefined
    text: isGif ? "GIF" : "Sticker " + (tile?.emoji ?? "")
    tip: tile?.emoji ?? ""
    width: size
    height: size
    horizontalPadding: 0
    verticalPadding: 0
    radius: isGif ? 8 : 10
    hoverColor: "transparent"

    contentItem: Item {
        StickerImage {
            anchors.fill: parent
            whole: !button.isGif
            radius: button.radius
            face: button.hovered ? Theme.fill : Theme.fillFaint
            gap: button.isGif ? 0 : 6
            pictures: button.collection.pictures
            tile: button.tile
            moving: button.isGif && button.hovered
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
