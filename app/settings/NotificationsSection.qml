import QtQuick
import velmo

// How much notifications reveal about messages and calls.
Section {
    id: section

    required property OwnAccount account

    heading: "Notifications"
    footnote: "“Show” sets what message and call alerts reveal. Messages are decrypted on this device; the server never sees "
        + "them. Secret chats and the secret account never notify."

    SettingRow {
        label: "Show"

        Segments {
            objectName: "notify-preview"
            options: ["Name and Message", "Name Only", "No Details"]
            current: section.account.notifyPreview
            onChosen: index => section.account.setNotifyPreview(index)
        }
    }
}
