import QtQuick
import velmo

// Locks velmo or deletes the account.
Section {
    id: section

    required property Lock lock

    footnote: "Deletes your account on the server and everything on this device. Received files stay in your folders."

    ActionRow {
        name: "lock-now"
        text: "Lock Now"
        enabled: section.lock.hasPin
        onClicked: section.lock.lockNow()
    }
    ActionRow {
        name: "delete-account"
        text: "Delete Account"
        textColor: Theme.red
        onClicked: question.open()
    }
    readonly property ConfirmDialog question: ConfirmDialog {
        id: question
        title: "Delete your account? This can't be undone."
        message: section.footnote
        confirmText: "Delete Account"
        onConfirmed: {
            close();
            section.lock.deleteAccounts();
        }
    }
}
