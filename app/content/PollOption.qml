import QtQuick
import QtQuick.Layouts
import velmo

// An answer to choose, and how many have chosen it.
Clickable {
    id: option

    required property var modelData
    required property var poll

    text: modelData.text
    padding: 2
    Accessible.role: poll.several ? Accessible.CheckBox : Accessible.RadioButton
    Accessible.checkable: true
    Accessible.checked: modelData.chosen
    Accessible.description: poll.showsVotes ? modelData.percent + "%" : ""

    contentItem: ColumnLayout {
        spacing: 4

        RowLayout {
            spacing: 8

            Icon {
                name: (option.poll.several ? "square" : "circle") + (option.modelData.chosen ? "-check" : "")
                size: 16
                color: option.modelData.chosen ? Theme.accent : Theme.textSecondary
                Layout.alignment: Qt.AlignTop
            }
            Label {
                text: option.text
                wrap: true
                Layout.fillWidth: true
            }
            Label {
                visible: option.poll.showsVotes
                text: option.modelData.percent + "%"
                font.pixelSize: Theme.Compact
                font.weight: Font.DemiBold
                Layout.alignment: Qt.AlignTop
            }
        }
        Rectangle {
            visible: option.poll.showsVotes
            implicitHeight: 5
            radius: 2.5
            color: Theme.fill
            Layout.fillWidth: true
            Layout.leftMargin: 24

            Rectangle {
                visible: option.modelData.share > 0
                width: Math.max(6, option.modelData.share * parent.width)
                height: parent.height
                radius: 2.5
                color: option.modelData.standsOut ? Theme.accent : Qt.alpha(Theme.textSecondary, 0.6 * Theme.textSecondary.a)
            }
        }
    }
}
