import QtQuick
import velmo

// Chooses a contact for a secret chat.
ContactPicker {
    required property Home home

    app: home.app
    title: "New Secret Chat"
    onPicked: account => home.startSecretChat(account)
    onCancelled: home.closePage()
}
