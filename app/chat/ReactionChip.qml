import QtQuick
import velmo

// An emoji below a message, with the number of people who reacted with it.
Clickable {
    id: chip

    required property var reaction

    text: reaction.mine ? "Take your " + reaction.emoji + " off" : "React " + reaction.emoji + " too"
    tip: text
    implicitHeight: 24
    horizontalPadding: 9
    radius: 12
    color: reaction.mine ? Qt.alpha(Theme.accent, 0.16) : Qt.alpha(Theme.text, 0.06 * Theme.text.a)
    hoverColor: color

    contentItem: Row {
        spacing: 4

        Emoji {
            anchors.verticalCenter: parent.verticalCenter
            text: chip.reaction.emoji
        }
        Label {
            anchors.verticalCenter: parent.verticalCenter
            visible: chip.reaction.count > 1
            text: chip.reaction.count
            color: chip.reaction.mine ? Theme.accent : Theme.textSecondary
        }
    }

    Rectangle {
        visible: chip.reaction.mine
        anchors.fill: parent
        radius: 12
        color: "transparent"
        border.color: Qt.alpha(Theme.accent, 0.55)
    }
}
