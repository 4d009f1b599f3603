import QtQuick
import QtQuick.Layouts
import velmo

// The reactions to a message, why it wasn't sent, and who has read it. Shown below the message.
Column {
    id: followUp

    required property Item row

    spacing: 4

    Flow {
        width: parent.width
        spacing: 4

        Repeater {
            id: chips

            readonly property var reactions: followUp.row.item.reactions
            // Placeholder data for a chip that is about to be removed.
            readonly property var none: ({ emoji: "", count: 0, mine: false })

            // The model is only the number of reactions, so that the chips and the focus are kept when somebody else
            // reacts.
            model: reactions.length
            delegate: ReactionChip {
                required property int index

                reaction: chips.reactions[index] ?? chips.none
                enabled: !followUp.row.view.group.left
                objectName: "re-" + followUp.row.item.id + "-" + reaction.emoji
                focusPolicy: followUp.row.buttonFocus
                onClicked: followUp.row.view.actions.react(followUp.row.item, reaction.emoji)
            }
        }
    }
    Row {
        visible: followUp.row.item.failed
        spacing: 6

        Icon {
            y: 3
            name: "circle-alert"
            size: 12
            color: Theme.red
        }
        Label {
            readonly property bool explains: followUp.row.item.id === followUp.row.view.messages.latestFailure

            width: Math.min(implicitWidth, followUp.width - 18 - (retry.visible ? retry.width + 6 : 0), 480)
            text: explains ? "Not sent. " + followUp.row.view.failureText(followUp.row.item.error) : "Not sent."
            color: Theme.redText
            font.pixelSize: Theme.Compact
            wrap: true
        }
        TextButton {
            id: retry
            objectName: "retry-" + followUp.row.item.id
            visible: followUp.row.item.canRetry
            y: -4
            text: "Retry"
            focusPolicy: followUp.row.buttonFocus
            onClicked: followUp.row.view.actions.retry(followUp.row.item)
        }
    }
    Repeater {
        model: followUp.row.showsReaders ? followUp.row.item.readers?.groups ?? [] : []
        delegate: RowLayout {
            id: readers

            required property var modelData

            width: Math.min(followUp.width, 420)
            spacing: 4

            Hint {
                text: readers.modelData.label
                font.weight: Font.Bold
                Layout.alignment: Qt.AlignTop
            }
            Hint {
                text: "·"
                Layout.alignment: Qt.AlignTop
            }
            Hint {
                text: readers.modelData.names
                Layout.fillWidth: true
            }
        }
    }
}
