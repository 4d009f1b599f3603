import QtQuick
import QtQuick.Layouts
import velmo

// Shows all building blocks of the interface at once, for checking them by eye.
Window {
    id: window
    width: 1160
    height: 1080
    visible: true
    color: Theme.background

    property bool saving: true

    Rectangle {
        id: sidebar
        width: 300
        height: parent.height
        color: Theme.sidebar

        Row {
            x: 14
            y: 12
            spacing: 8
            PersonAvatar { identity: "me"; name: "Ann Lee"; size: 26; presence: PresenceDot.Online; ring: Theme.sidebar }
            IconButton { objectName: "new"; symbol: "square-pen"; text: "New"; iconSize: 16 }
            IconButton { objectName: "new-contact"; symbol: "user-plus"; text: "Add Contact" }
            Logo { size: 28 }
        }
        Column {
            x: 8
            y: 52
            width: parent.width - 16
            spacing: 2

            Repeater {
                model: [
                    { name: "Bob Marsh", line: "See you at eight", unread: 2, presence: 0, selected: true },
                    { name: "<b>Eve</b> <img src=x>", line: "typing…", unread: 1200, presence: 1, selected: false },
                    { name: "Ünal 👩‍🚀 with a name that is far too long for this", line: "🎉🎉", unread: 0, presence: 2, selected: false },
                    { name: "שרה כהן", line: "שלום, מה שלומך?", unread: 12, presence: -1, selected: false }
                ]
                ListRow {
                    required property var modelData
                    objectName: "conv-" + modelData.name
                    width: parent.width
                    text: modelData.name
                    selected: modelData.selected
                    contentItem: RowLayout {
                        spacing: 12
                        PersonAvatar {
                            identity: modelData.name
                            name: modelData.name
                            size: 44
                            presence: modelData.presence
                            ring: selected ? Theme.accent : Theme.sidebar
                        }
                        ColumnLayout {
                            spacing: 3
                            Label {
                                text: modelData.name
                                color: selected ? "white" : Theme.text
                                font.weight: Font.DemiBold
                                Layout.fillWidth: true
                            }
                            Label {
                                text: modelData.line
                                color: selected ? Qt.rgba(1, 1, 1, 0.8) : Theme.textSecondary
                                font.pixelSize: Theme.Small
                                Layout.fillWidth: true
                            }
                        }
                        CountBadge {
                            visible: count > 0
                            count: modelData.unread
                            color: selected ? "white" : Theme.accent
                            textColor: selected ? Theme.accent : "white"
                        }
                    }
                }
            }
            Row {
                spacing: 14
                topPadding: 14
                Repeater {
                    model: 4
                    PresenceDot { required property int index; presence: index; size: 22; ring: Theme.sidebar }
                }
            }
            Grid {
                topPadding: 14
                columns: 12
                spacing: 8
                Repeater {
                    model: ["bell", "bell-off", "camera", "check-check", "chevron-right", "circle-alert", "clock", "copy",
                            "ellipsis", "face-slightly-smiling-plus", "image", "inbox", "key-round", "list-checks", "lock",
                            "mic", "pencil", "phone", "qr-code", "reply", "search", "settings", "trash", "wifi-off"]
                    Icon { required property string modelData; name: modelData; size: 16; color: Theme.textSecondary }
                }
            }
        }
        EmptyState {
            y: 470
            width: parent.width
            symbol: "user-plus"
            title: "No chats yet"
            hint: "Add someone with your contact link or QR code."
            iconSize: 36
            titleSize: Theme.Subtitle
            hintSize: Theme.Compact
        }
    }

    Page {
        objectName: "gallery-page"
        anchors.fill: parent
        anchors.leftMargin: sidebar.width
        title: "Building blocks"
        buttons: TextButton { objectName: "gallery-done"; text: "Done" }

        Section {
            heading: "Buttons"
            footnote: "A section has a heading, a card with rows, and a note that explains what the rows do and may need more than one line for it."

            SectionRow {
                contentItem: Flow {
                    spacing: 10
                    Button { objectName: "plain"; text: "Cancel" }
                    Button { objectName: "primary"; text: "Add Contact"; primary: true }
                    Button { objectName: "destructive"; text: "Delete Chat"; destructive: true }
                    Button { objectName: "disabled"; text: "Continue"; primary: true; enabled: false }
                    Button { objectName: "small"; text: "Decline"; small: true }
                    Button { objectName: "small-primary"; text: "Accept"; small: true; primary: true }
                    TextButton { objectName: "block"; text: "Block"; textColor: Theme.red }
                }
            }
            SettingRow {
                label: "Save received files automatically"
                Switch { objectName: "switch"; text: "Save received files"; on: window.saving; onToggled: on => window.saving = on }
            }
            SettingRow {
                label: "Contacts"
                TextButton { objectName: "manage"; text: "Manage Contacts…" }
            }
        }
        Section {
            heading: "Writing"
            SectionRow {
                contentItem: ColumnLayout {
                    spacing: 10
                    TextField { objectName: "empty-field"; placeholderText: "Paste their link"; Layout.fillWidth: true }
                    TextField { objectName: "field"; placeholderText: "Your name"; text: "Ann Lee"; Layout.fillWidth: true }
                    Code { text: "https://velmo.example/c#AVx0b2tlbi1vZi1hLWxpbmstdGhhdC1pcy1mYXItdG9vLWxvbmctZm9yLW9uZS1saW5l"; Layout.fillWidth: true }
                }
            }
        }
        Section {
            ListRow {
                objectName: "row-1"
                text: "Bob"
                inCard: true
                width: parent.width
                contentItem: Row {
                    spacing: 10
                    PersonAvatar { identity: "bob"; name: "Bob"; size: 34; presence: PresenceDot.Offline; showsOffline: true; ring: Theme.card }
                    Label { text: "Bob"; anchors.verticalCenter: parent.verticalCenter }
                }
            }
            ListRow {
                objectName: "row-2"
                text: "Eve"
                inCard: true
                width: parent.width
                contentItem: Row {
                    spacing: 10
                    PersonAvatar { identity: "eve"; name: "eve"; size: 34; presence: PresenceDot.Idle; ring: Theme.card }
                    Label { text: "Eve"; anchors.verticalCenter: parent.verticalCenter }
                }
            }
        }
        Rectangle {
            width: parent.width
            height: 60
            radius: 10
            color: "#303034"
            Row {
                anchors.centerIn: parent
                spacing: 12
                RoundToggle { objectName: "microphone"; text: "Microphone"; symbol: "mic"; on: true }
                RoundToggle { objectName: "camera"; text: "Camera"; symbol: "video"; on: false }
                Slider { objectName: "volume"; anchors.verticalCenter: parent.verticalCenter; label: "Volume"; to: 200; current: 120 }
            }
        }
    }

    Menu {
        id: menu
        objectName: "menu"
        MenuItem { objectName: "mute"; text: "Mute"; symbol: "bell-off" }
        MenuSeparator {}
        MenuItem { objectName: "delete-chat"; text: "Delete Chat…"; symbol: "trash"; onTriggered: dialog.open() }
        MenuItem { objectName: "delete-contact"; text: "Delete Contact…"; symbol: "user-round-x"; destructive: true }
    }
    ConfirmDialog {
        id: dialog
        title: "Delete this chat on this device?"
        message: "Its messages go from this device."
        confirmText: "Delete Chat"
        onConfirmed: failure = "Couldn't delete it."
    }
    function openMenu() { menu.popup(sidebar, 60, 600); }
}
