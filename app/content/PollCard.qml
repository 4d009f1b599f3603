import QtQuick
import QtQuick.Layouts
import velmo

// A poll. The results show once the user has voted.
Rectangle {
    id: card

    // A MessageRow.
    required property Item row
    // Highlighted in the question.
    required property string query

    readonly property var item: row.item
    readonly property var poll: item.poll
    readonly property var options: poll.options
    // A user who has left the group can't vote.
    readonly property bool open: !poll.closed && !row.view.group.left
    readonly property bool unfolded: poll.showsVotes && row.view.unfolded.includes(votes.objectName)

    implicitHeight: column.height + 24
    radius: 12
    color: Theme.fillFaint
    border.color: Theme.border

    ColumnLayout {
        id: column
        x: 12
        y: 12
        width: parent.width - 24
        spacing: 10

        ColumnLayout {
            spacing: 2

            MessageText {
                objectName: "text-" + card.item.id
                text: card.poll.question
                query: card.query
                weight: Font.DemiBold
                linkFocus: card.row.buttonFocus
                onLinkOpened: address => card.row.view.actions.openLink(address)
                onSelectedTextChanged: {
                    if (selectedText !== "")
                        card.row.list.takeSelection(this);
                }
                Accessible.role: Accessible.StaticText
                Accessible.name: text
                Layout.fillWidth: true
            }
            RowLayout {
                spacing: 4

                Icon {
                    name: card.poll.closed ? "badge-check" : "chart-bar"
                    size: 11
                    color: Theme.textSecondary
                }
                Hint {
                    text: card.poll.closed ? "Final results" : card.poll.several ? "Poll · pick any" : "Poll · pick one"
                }
            }
        }
        ColumnLayout {
            spacing: 0
            // Aligns the answers' text with the question. Their backgrounds extend further.
            Layout.leftMargin: -6
            Layout.rightMargin: -6
            Layout.topMargin: -4
            Layout.bottomMargin: -4

            Repeater {
                // The model is only a number, so that new votes don't reset the keyboard focus or a pressed button.
                model: card.options.length
                delegate: PollOption {
                    required property int index

                    answer: card.options[Math.min(index, card.options.length - 1)]
                    objectName: "opt-" + card.item.id + "-" + index
                    poll: card.poll
                    enabled: card.open
                    focusPolicy: card.row.buttonFocus
                    onClicked: card.row.view.actions.vote(card.item, index)
                    Layout.fillWidth: true
                }
            }
        }
        RowLayout {
            spacing: 2
            Layout.rightMargin: -4
            Layout.preferredHeight: votes.implicitHeight

            Hint {
                text: card.poll.voters === 0 ? "No votes yet" : card.poll.voters === 1 ? "1 vote" : card.poll.voters + " votes"
                Layout.fillWidth: true
            }
            TextButton {
                id: votes
                objectName: "voters-" + card.item.id
                small: true
                visible: card.poll.showsVotes && card.poll.voters > 0
                text: card.unfolded ? "Hide Votes" : "View Votes"
                focusPolicy: card.row.buttonFocus
                onClicked: card.row.view.unfold(objectName)
            }
            TextButton {
                objectName: "end-" + card.item.id
                small: true
                visible: card.poll.canEnd && card.open
                text: "End Poll"
                focusPolicy: card.row.buttonFocus
                onClicked: card.row.view.actions.pollEndWanted(card.item)
            }
        }
        Repeater {
            model: card.unfolded ? card.options.filter(option => option.voters.length > 0) : []
            delegate: PollVoters {
                view: card.row.view
                Layout.fillWidth: true
            }
        }
    }
}
