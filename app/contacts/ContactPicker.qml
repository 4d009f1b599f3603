import QtQuick
import QtQuick.Layouts
import velmo

// A page on which the user chooses one of their contacts.
ListPage {
    id: picker
    objectName: "picker-page"

    required property AppModel app

    signal picked(string account)
    signal cancelled()

    besideTitle: TextButton {
        objectName: "picker-cancel"
        text: "Cancel"
        onClicked: picker.cancelled()
    }
    model: people.rows
    delegate: CardRow {
        id: row

        ListRow {
            objectName: "pick-" + row.item.account
            width: parent.width
            inCard: true
            text: row.item.name
            focus: true
            focusPolicy: row.tabFocus
            onClicked: picker.picked(row.item.account)

            contentItem: RowLayout {
                spacing: 10

                PersonAvatar {
                    identity: row.item.account
                    name: row.item.name
                    size: 34
                    presence: row.item.presence
                    showsOffline: true
                    ring: Theme.card
                }
                ColumnLayout {
                    spacing: 0

                    Label {
                        text: row.item.name
                        Layout.fillWidth: true
                    }
                    Hint {
                        visible: text !== ""
                        text: row.item.lines[0] ?? ""
                        wrap: false
                        Layout.fillWidth: true
                    }
                }
            }
        }
    }

    Section {
        SectionRow {
            contentItem: Label {
                text: "No contacts yet. Add one with their link or QR code."
                color: Theme.textSecondary
                wrap: true
            }
        }
    }

    readonly property People people: People {
        id: people
        app: picker.app
        who: People.Contacts
    }
}
