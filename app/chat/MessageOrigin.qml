import QtQuick
import velmo

// Shows above a message who it was forwarded from, and which message it answers.
Column {
    id: origin

    required property Item row

    spacing: 4

    Label {
        visible: origin.row.item.forwardedFrom !== ""
        width: parent.width
        text: "↪︎ Forwarded from " + Texts.inSentence(origin.row.item.forwardedFrom)
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
        font.weight: Font.Medium
    }
    Clickable {
        id: quote
        objectName: "quote-" + origin.row.item.id
        visible: origin.row.item.quoted !== ""
        width: Math.min(implicitWidth, parent.width, 420)
        implicitHeight: 34
        text: origin.row.item.quotedAuthor + ": " + origin.row.item.quotedText
        tip: "Show the message it replies to"
        focusPolicy: origin.row.buttonFocus
        hoverColor: "transparent"
        onClicked: origin.row.view.goTo(origin.row.item.quoted)

        contentItem: Item {
            implicitWidth: 10 + Math.max(author.implicitWidth, answered.implicitWidth)

            Rectangle {
                anchors.verticalCenter: parent.verticalCenter
                width: 3
                height: 32
                radius: 1.5
                color: origin.row.item.quotedColor
            }
            Column {
                anchors.verticalCenter: parent.verticalCenter
                x: 10
                width: parent.width - x

                Label {
                    id: author
                    width: parent.width
                    text: origin.row.item.quotedAuthor
                    color: Contrast.readable(origin.row.item.quotedColor, Theme.sidebar)
                    font.pixelSize: Theme.Small
                    font.weight: Font.DemiBold
                }
                Label {
                    id: answered
                    visible: text !== ""
                    width: parent.width
                    text: origin.row.item.quotedText
                    color: Theme.textSecondary
                    font.pixelSize: Theme.Small
                }
            }
        }
    }
}
