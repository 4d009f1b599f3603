import QtQuick
import velmo

// Whom the user wants to write to.
ContactPicker {
    required property Home home

    app: home.app
    title: "New Chat"
    onPicked: account => home.openChatWith(account)
    onCancelled: home.closePage()
}
