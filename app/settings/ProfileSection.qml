import QtQuick
import QtQuick.Layouts
import velmo

// The user's photo and name, as others see them.
Section {
    id: section

    required property Home home
    readonly property AppModel app: home.app
    required property OwnAccount account

    function save() { account.saveName(name.text); }

    heading: "Profile"

    SectionRow {
        contentItem: RowLayout {
            spacing: 14

            PhotoChoice {
                home: section.home
                identity: section.app.account
                name: section.app.myName
                size: 64
            }
            ColumnLayout {
                spacing: 4

                Hint { text: "Your name" }
                TextField {
                    id: name
                    objectName: "own-name"
                    placeholderText: "Your name"
                    onAccepted: section.save()
                    Component.onCompleted: text = section.app.myName
                    Layout.fillWidth: true
                }
                Hint {
                    text: "Press Return to save. Your contacts see it."
                    Layout.fillWidth: true
                }
            }
        }
    }
}
