import QtQuick
import velmo

// The content of a message: its text and, above it, the part for its kind, such as a file. This is the only place that
// chooses the part. Each part has its final height from the start, so that the list doesn't move.
Column {
    id: content

    // A MessageRow. It is reused for another message as soon as it scrolls out of view, so the parts must follow its
    // changes.
    required property Item row

    readonly property var item: row.item
    // The find bar's text, if it matches this message.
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
        // An empty Loader would keep its previous height.
        visible: content.piece !== null
        sourceComponent: content.piece
    }
    MessageText {
        objectName: "text-" + content.item.id
        visible: content.item.content !== Content.Unknown && content.item.content !== Content.Poll && text !== ""
        // Text without visible characters has no width, and at width 0 it would get no line.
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
