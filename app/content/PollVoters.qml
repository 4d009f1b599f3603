import QtQuick
import QtQuick.Layouts
import velmo

// Lists the people who chose an answer.
ColumnLayout {
    id: voters

    required property var modelData
    required property ChatView view

    spacing: 4

    Label {
        text: Texts.inSentence(voters.modelData.text) + " · " + voters.modelData.voters.length
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
        wrap: true
        Accessible.role: Accessible.StaticText
        Layout.fillWidth: true
    }
    Repeater {
        model: voters.modelData.voters
        delegate: RowLayout {
            id: voter

            required property string modelData
            readonly property string name: voters.view.nameOf(modelData) || "Former member"

            spacing: 6

            Avatar {
                identity: voter.modelData
                name: voter.name
                size: 18
            }
            Hint {
                text: voter.modelData === voters.view.home.app.account ? "You" : voter.name
                color: Theme.text
                wrap: false
                Layout.fillWidth: true
            }
        }
    }
}
