import QtQuick
import QtQuick.Layouts
import velmo

// An answer to choose, and how many have chosen it. That has its room before it may be seen: whoever clicks one answer
// finds the next where it was.
Clickable {
    id: option

    required property var answer
    required property var poll

    text: answer.text
    horizontalPadding: 6
    verticalPadding: 4
    checkable: true
    isOn: answer.chosen
    Accessible.description: poll.showsVotes ? answer.percent + "%" : ""

    contentItem: ColumnLayout {
        spacing: 4

        RowLayout {
            spacing: 8

            Icon {
                name: (option.poll.several ? "square" : "circle") + (option.answer.chosen ? "-check" : "")
                size: 16
                color: option.answer.chosen ? Theme.accent : Theme.textSecondary
                Layout.alignment: Qt.AlignTop
            }
            Label {
                text: option.text
                wrap: true
                Layout.fillWidth: true
            }
            Label {
                opacity: option.poll.showsVotes ? 1 : 0
                text: option.answer.percent + "%"
                font.pixelSize: Theme.Compact
                font.weight: Font.DemiBold
                horizontalAlignment: Text.AlignRight
                Layout.alignment: Qt.AlignTop
                Layout.preferredWidth: 34
            }
        }
        Rectangle {
            opacity: option.poll.showsVotes ? 1 : 0
            implicitHeight: 5
            radius: 2.5
            color: Theme.fill
            Layout.fillWidth: true
            Layout.leftMargin: 24

            Rectangle {
                visible: option.answer.share > 0
                width: Math.max(6, option.answer.share * parent.width)
                height: parent.height
                radius: 2.5
                color: option.answer.standsOut ? Theme.accent : Qt.alpha(Theme.textSecondary, 0.6 * Theme.textSecondary.a)
            }
        }
    }
}
