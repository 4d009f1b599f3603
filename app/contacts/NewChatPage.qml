import QtQuick
import velmo

// Chooses a contact to chat with.
ContactPicker {
    required property Home home

    app: home.app
    title: "New Chat"
    onPicked: account => home.openChatWith(account)
    onCancelled: home.closePage()
}
