import QtQuick
import velmo

// Asks before deleting a contact. `done` is emitted once they are deleted.
ConfirmDialog {
    id: dialog

    required property AppModel app
    property string account
    property string name

    errand: deletion
    title: `Delete ${Texts.inSentence(name)}?`
    message: "They're removed from your contacts, with your chats with them on this device. They aren't told; to talk "
        + "again you'd need their link."
    confirmText: "Delete Contact"
    onConfirmed: deletion.deleteContact(account)

    readonly property Deletion deletion: Deletion {
        id: deletion
        app: dialog.app
    }
}
