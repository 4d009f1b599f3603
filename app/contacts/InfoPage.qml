import QtQuick
import QtQuick.Layouts
import velmo

// Information about the person in the open chat, and settings for them and for the chat.
Page {
    id: page
    objectName: "info-page"

    required property Home home

    function saveAlias() {
        if (info.account !== "" && info.isNewAlias(alias.text))
            actions.setAlias(info.account, alias.text);
    }

    title: "Info"
    buttons: TextButton {
        objectName: "info-done"
        text: "Done"
        onClicked: {
            page.saveAlias();
            page.home.closePage();
        }
    }

    Section {
        SectionRow {
            verticalPadding: 15
            contentItem: ColumnLayout {
                spacing: 8

                PersonAvatar {
                    identity: info.account || info.chat
                    name: info.title
                    size: 72
                    presence: info.presence
                    ring: Theme.card
                    Layout.alignment: Qt.AlignHCenter
                }
                Label {
                    objectName: "info-title"
                    text: info.title
                    font.pixelSize: Theme.Title
                    font.weight: Font.DemiBold
                    wrap: true
                    horizontalAlignment: Text.AlignHCenter
                    Accessible.role: Accessible.Heading
                    Layout.fillWidth: true
                }
                Label {
                    visible: info.account !== ""
                    text: info.presenceLine || " " // keeps the line's height while they are offline
                    color: Theme.textSecondary
                    font.pixelSize: Theme.Compact
                    horizontalAlignment: Text.AlignHCenter
                    Layout.fillWidth: true
                }
                Hint {
                    objectName: "info-secret"
                    visible: info.secret
                    text: "Secret chat"
                    Layout.alignment: Qt.AlignHCenter
                }
            }
        }
    }
    Section {
        visible: info.secret
        footnote: "Applies to new messages on both sides."

        TimerRow {
            names: "secret-timer"
            seconds: info.timer
            onChosen: seconds => info.setTimer(seconds)
        }
    }
    Section {
        footnote: "No alerts for this chat on this device, and its messages aren't in the count."

        SettingRow {
            label: "Mute"

            Switch {
                objectName: "mute"
                text: "Mute"
                on: info.muted
                onToggled: on => page.home.app.setMuted(info.chat, on)
            }
        }
    }
    Section {
        visible: info.account !== ""
        heading: "Your name for them"
        footnote: info.theirName === "" ? "Only you see it." : `Only you see it. They call themselves ${Texts.inSentence(info.theirName)}.`

        SectionRow {
            contentItem: TextField {
                id: alias
                objectName: "alias"
                placeholderText: info.theirName || "Their name"
                onAccepted: page.saveAlias()
                Accessible.name: "Your name for them"
                Component.onCompleted: text = info.alias()
            }
        }
    }
    Section {
        visible: info.account !== "" && !info.secret && !page.home.app.secret
        heading: "Files"
        footnote: `Into ${info.filesFolder} › ${Texts.inSentence(info.title)} as they arrive. Their folder is renamed when their name changes. Secret chats keep their files inside the app.`

        SettingRow {
            label: "Save their files automatically"

            Switch {
                objectName: "save-their-files"
                text: "Save their files automatically"
                on: info.savesFiles
                onToggled: on => actions.saveFiles(info.account, on)
            }
        }
        ActionRow {
            name: "their-folder"
            text: "Show Their Folder"
            onClicked: actions.showFolder(info.account)
        }
    }
    Section {
        visible: info.account !== ""
        heading: "Safety number"
        footnote: "Compare this number in person to make sure nobody is in the middle."

        SectionRow {
            contentItem: Item {
                implicitHeight: Math.max(number.visible ? number.implicitHeight : 0, show.implicitHeight)

                Code {
                    id: number
                    objectName: "safety-number"
                    visible: text !== ""
                    anchors.verticalCenter: parent.verticalCenter
                    width: parent.width
                    text: info.safetyNumber
                    color: Theme.text
                    font.pixelSize: 14
                    wrap: true
                }
                TextButton {
                    id: show
                    objectName: "show-safety"
                    x: -leftPadding
                    visible: !number.visible
                    text: "Show Safety Number"
                    onClicked: info.showSafetyNumber()
                }
            }
        }
    }
    Section {
        visible: info.account !== ""

        ActionRow {
            name: "block"
            text: info.blocked ? "Unblock" : "Block"
            textColor: Theme.red
            onClicked: {
                if (info.blocked)
                    actions.unblock(info.account);
                else
                    actions.block(info.account);
            }
        }
        SectionRow {
            id: deletion

            property bool asks: false

            contentItem: Column {
                TextButton {
                    objectName: "delete-contact"
                    x: -leftPadding
                    visible: !deletion.asks
                    text: "Delete Contact…"
                    textColor: Theme.red
                    onClicked: {
                        deletion.asks = true;
                        confirm.forceActiveFocus(Qt.TabFocusReason);
                    }
                }
                ColumnLayout {
                    visible: deletion.asks
                    width: parent.width
                    spacing: 8

                    Label {
                        text: `Delete ${Texts.inSentence(info.title)}?`
                        font.weight: Font.DemiBold
                        wrap: true
                        Layout.fillWidth: true
                    }
                    Hint {
                        text: "They're removed from your contacts, with your chats with them on this device. They aren't "
                            + "told; to talk again you'd need their link."
                        Layout.fillWidth: true
                    }
                    Hint {
                        visible: text !== ""
                        text: deleting.failure
                        color: Theme.redText
                        Layout.fillWidth: true
                    }
                    Row {
                        spacing: 8

                        Button {
                            id: confirm
                            objectName: "confirm-delete"
                            text: "Delete Contact"
                            small: true
                            destructive: true
                            enabled: !deleting.busy
                            onClicked: deleting.deleteContact(info.account)
                        }
                        Button {
                            objectName: "cancel-delete"
                            text: "Cancel"
                            small: true
                            enabled: !deleting.busy
                            onClicked: deletion.asks = false
                        }
                    }
                }
            }
        }
    }
    Section {
        ActionRow {
            name: "delete-chat"
            text: "Delete Chat"
            textColor: Theme.red
            onClicked: deleteChat.open()
        }
    }

    readonly property ContactInfo info: ContactInfo {
        id: info
        home: page.home
    }
    readonly property PeopleActions actions: PeopleActions {
        id: actions
        home: page.home
        onBlocked: page.home.closePage()
    }
    readonly property Deletion deleting: Deletion {
        id: deleting
        app: page.home.app
        onDone: page.home.closePage()
    }
    DeleteChatDialog {
        id: deleteChat
        app: page.home.app
        chat: info.chat
        onDone: page.home.closePage()
    }
}
