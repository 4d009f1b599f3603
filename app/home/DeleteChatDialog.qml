import QtQuick
import velmo

// Asks before deleting a chat. `done` is emitted once it is deleted.
ConfirmDialog {
    id: dialog

    required property AppModel app
    property string chat

    errand: deletion
    title: "Delete this chat on this device?"
    message: "Its messages go from this device."
    confirmText: "Delete Chat"
    onConfirmed: deletion.deleteChat(chat)

    readonly property Deletion deletion: Deletion {
        id: deletion
        app: dialog.app
    }
}
