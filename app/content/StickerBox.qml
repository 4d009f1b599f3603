import QtQuick
import velmo

// A sticker. It takes up its space before its picture is loaded.
Clickable {
    id: box

    // A MessageRow.
    required property Item row

    readonly property var file: row.item.file
    readonly property bool loaded: picture.loaded

    objectName: "sticker-" + file.id
    height: width
    text: "Sticker " + file.stickerEmoji
    tip: file.stickerSet !== "" ? `From “${Texts.inSentence(file.stickerTitle)}”` : "Sticker"
    radius: 18
    color: loaded ? "transparent" : Theme.fillFaint
    hoverColor: color
    focusPolicy: row.buttonFocus
    onClicked: {
        if (file.fetchable)
            row.view.files.fetch(file);
        else
            row.view.stickers.openSet(row.item);
    }

    contentItem: Item {
        FileImage {
            id: picture
            anchors.fill: parent
            whole: true
            pictures: box.row.view.home.pictures
            file: box.file
        }
        Emoji {
            visible: !box.loaded
            anchors.centerIn: parent
            text: box.file.stickerEmoji || "🙂"
            font.pixelSize: 56
            opacity: 0.5
        }
        Icon {
            visible: box.file.underway && !box.loaded
            anchors.horizontalCenter: parent.horizontalCenter
            anchors.bottom: parent.bottom
            anchors.bottomMargin: 10
            name: "loader"
            size: 14
            color: Theme.textSecondary
        }
    }
}
