import QtQuick
import velmo

// What a message holds: its text, and over it the piece of its kind, such as a file. This is the one place that chooses
// the piece. Each has its final height from the start, whatever it shows later: the list must not move.
Column {
    id: content

    // A MessageRow. It shows another message as soon as it leaves the view, and so must the pieces.
    required property Item row

    readonly property var item: row.item
    // What the find bar has found in it.
    readonly property string query: row.view.find.query !== "" && row.view.find.finds(item) ? row.view.find.query : ""

    spacing: 4

    readonly property Component piece: {
        switch (item.content) {
        case Content.File:
            return file;
        case Content.Picture:
            return picture;
        case Content.Poll:
            return poll;
        case Content.Voice:
            return voice;
        case Content.Sticker:
            return sticker;
        case Content.Unknown:
            return unknown;
        default:
            return null;
        }
    }

    Loader {
        // Empty, it keeps the height that it had.
        visible: content.piece !== null
        sourceComponent: content.piece
    }
    MessageText {
        objectName: "text-" + content.item.id
        visible: content.item.content !== Content.Unknown && content.item.content !== Content.Poll && text !== ""
        // What has no width gets no line, as a text without anything to see.
        width: Math.max(1, Math.min(implicitWidth, parent.width))
        text: content.item.text
        query: content.query
        mentions: content.row.view.mentionedNames(content.item)
        linkFocus: content.row.buttonFocus
        onLinkOpened: address => content.row.view.actions.openLink(address)
        onSelectedTextChanged: {
            if (selectedText !== "")
                content.row.list.takeSelection(this);
        }
    }

    Loader {
        visible: active
        active: content.item.file?.tellsHolders ?? false
        sourceComponent: FileHolderLines {
            row: content.row
            room: content.width
        }
    }

    Component {
        id: file

        FileCard {
            row: content.row
            width: Math.min(360, content.width)
        }
    }
    Component {
        id: picture

        PictureBox {
            row: content.row
            width: Math.min(220, content.width)
        }
    }
    Component {
        id: poll

        PollCard {
            row: content.row
            query: content.query
            width: Math.min(420, content.width)
        }
    }
    Component {
        id: voice

        VoiceNoteRow {
            row: content.row
            width: Math.min(228, content.width)
        }
    }
    Component {
        id: sticker

        StickerBox {
            row: content.row
            width: Math.min(160, content.width)
        }
    }
    Component {
        id: unknown

        Label {
            width: content.width
            text: content.item.text
            color: Theme.textSecondary
            font.italic: true
            wrap: true
        }
    }
}
