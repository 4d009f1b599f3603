import QtQuick
import QtQuick.Layouts
import velmo

// Shows the account's limits and its ID.
Section {
    id: section

    required property OwnAccount account
    required property AppModel app

    heading: "Account"
    footnote: limits.footnote

    Repeater {
        model: limits.rows
        SettingRow {
            required property var modelData

            label: modelData.title

            SettingValue {
                text: modelData.value
            }
        }
    }
    SectionRow {
        contentItem: ColumnLayout {
            spacing: 6

            RowLayout {
                Label {
                    text: "Account ID"
                    Layout.fillWidth: true
                }
                TextButton {
                    objectName: "copy-id"
                    text: "Copy"
                    verticalPadding: 0
                    Layout.rightMargin: -rightPadding
                    Accessible.name: "Copy the account ID"
                    onClicked: section.account.copyId()
                }
            }
            Code {
                objectName: "account-id"
                text: section.app.account
                Layout.fillWidth: true
            }
        }
    }
    readonly property LimitRows limits: LimitRows {
        id: limits
        app: section.app
    }
}
