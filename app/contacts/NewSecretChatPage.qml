import QtQuick
import velmo

// With whom the user wants to write in secret.
ContactPicker {
    required property Home home

    app: home.app
    title: "New Secret Chat"
    onPicked: account => home.startSecretChat(account)
    onCancelled: home.closePage()
}
