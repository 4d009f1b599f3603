import QtQuick
import QtQuick.Layouts
import velmo

// A page on which the user chooses one of their contacts, or several.
ListPage {
    id: picker
    objectName: "picker-page"

    required property AppModel app

    property bool several: false
    // How many of them at most; -1: any number.
    property int most: -1
    // Accounts that aren't offered.
    property var without: []

    signal picked(string account)
    signal pickedSeveral(var accounts)
    signal cancelled()

    besideTitle: TextButton {
        objectName: "picker-cancel"
        text: "Cancel"
        onClicked: picker.cancelled()
    }
    buttons: TextButton {
        objectName: "picker-done"
        visible: picker.several
        text: "Done"
        enabled: picks.accounts.length > 0
        onClicked: picker.pickedSeveral(picks.accounts)
    }
    list.footer: Item {
        width: ListView.view.width
        height: full.visible ? full.height + Theme.SectionGap : 0

        Hint {
            id: full
            objectName: "picker-full"
            visible: picker.several && picks.full
            x: (parent.width - width) / 2
            width: Math.min(parent.width - 2 * Theme.PagePadding, Theme.ColumnWidth) - 20
            text: "That's as many as fit (up to 50 in a group)."
        }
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
            onClicked: {
                if (picker.several)
                    picks.toggle(row.item.account);
                else
                    picker.picked(row.item.account);
            }
            checkable: picker.several
            isOn: chosen.visible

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
                Icon {
                    id: chosen
                    visible: picker.several && picks.accounts.includes(row.item.account)
                    name: "check"
                    size: 16
                    color: Theme.accent
                }
            }
        }
    }

    Section {
        SectionRow {
            contentItem: Label {
                text: people.leavesOut ? "Everyone you know is in already." : "No contacts yet. Add one with their link or QR code."
                color: Theme.textSecondary
                wrap: true
            }
        }
    }

    readonly property People people: People {
        id: people
        app: picker.app
        who: People.Contacts
        without: picker.without
        onGone: account => picks.drop(account)
    }
    readonly property Picks picks: Picks {
        id: picks
        most: picker.most
    }
}
