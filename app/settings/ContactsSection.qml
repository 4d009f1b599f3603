import QtQuick
import velmo

// Opens the contacts page, and makes new contact links.
Section {
    id: section

    required property OwnAccount account

    signal contactsWanted()

    heading: "Contacts"
    footnote: "Safety numbers are in each contact's Info (click the name over their chat)."

    ActionRow {
        name: "manage-contacts"
        text: "Manage Contacts…"
        onClicked: section.contactsWanted()
    }
    ActionRow {
        name: "rotate-link"
        text: "Make a New Contact Link"
        onClicked: section.account.makeNewLink()
    }
}
