import QtQuick
import QtQuick.Layouts
import velmo

// Lists the user's contacts, sent requests and blocked people.
ListPage {
    id: page
    objectName: "contacts-page"

    required property Home home

    title: "Contacts"
    buttons: TextButton {
        objectName: "contacts-done"
        text: "Settings"
        onClicked: page.home.openPage(Home.Settings)
    }
    model: people.rows
    delegate: CardRow {
        id: row

        SectionRow {
            width: parent.width
            contentItem: RowLayout {
                spacing: 10

                PersonAvatar {
                    identity: row.item.account
                    name: row.item.name
                    size: 32
                    presence: row.item.presence
                    showsOffline: true
                    ring: Theme.card
                    Layout.alignment: Qt.AlignTop
                }
                PersonLines {
                    item: row.item
                    edit: alias
                    onEdited: menuButton.forceActiveFocus(Qt.TabFocusReason)
                    Layout.fillWidth: true
                    Layout.alignment: Qt.AlignTop
                }
                IconButton {
                    id: menuButton
                    objectName: "contact-menu-" + row.item.account
                    text: "More"
                    symbol: "ellipsis"
                    size: 24
                    iconSize: 14
                    focus: true
                    focusPolicy: row.tabFocus
                    onClicked: {
                        row.ListView.view.currentIndex = row.index;
                        menu.open(row.item, menuButton);
                    }
                    Accessible.description: row.item.name
                    Layout.alignment: Qt.AlignTop
                }
            }
        }
    }

    Section {
        heading: "0 contacts"

        SectionRow {
            contentItem: Label {
                text: "No contacts yet."
                color: Theme.textSecondary
            }
        }
    }

    readonly property People people: People {
        id: people
        app: page.home.app
        who: People.Everybody
    }
    readonly property PeopleActions actions: PeopleActions {
        id: actions
        home: page.home
    }
    readonly property AliasEdit alias: AliasEdit {
        id: alias
        actions: page.actions
    }

    Menu {
        id: menu

        // The person as shown when the menu opened.
        property var person

        function open(person, button) {
            menu.person = person;
            popup(button, 0, button.height + 4);
        }

        MenuItem {
            objectName: "rename"
            text: "Rename…"
            onTriggered: alias.begin(menu.person.account)
        }
        MenuItem {
            objectName: "block"
            text: menu.person?.blocked ? "Unblock" : "Block"
            onTriggered: {
                if (menu.person.blocked)
                    actions.unblock(menu.person.account);
                else
                    actions.block(menu.person.account);
            }
        }
        MenuItem {
            objectName: "delete"
            text: "Delete…"
            onTriggered: {
                deletion.account = menu.person.account;
                deletion.name = menu.person.name;
                deletion.open();
            }
        }
    }
    DeleteContactDialog {
        id: deletion
        app: page.home.app
    }
}
