import QtQuick
import QtQuick.Layouts
import velmo

// Shows the members and settings of the group in the open chat.
FocusScope {
    id: info
    objectName: "group-info"

    required property Home home
    // The page on top of this one, if any.
    property Component over: null
    // The item that had the keyboard focus before that page opened.
    property Item covered: null

    function cover(component) {
        covered = Window.activeFocusItem;
        over = component;
    }
    function closeOver() {
        over = null;
        page.forceActiveFocus();
        covered?.forceActiveFocus(Qt.TabFocusReason);
    }

    Page {
        id: page
        objectName: "group-info-page"
        visible: info.over === null
        focus: visible
        anchors.fill: parent
        title: "Info"
        buttons: TextButton {
            objectName: "group-info-done"
            text: "Done"
            onClicked: {
                change.rename(nameField.text);
                info.home.closePage();
            }
        }

        Section {
            SectionRow {
                verticalPadding: 15
                contentItem: ColumnLayout {
                    spacing: 8

                    PhotoChoice {
                        home: info.home
                        identity: group.chat
                        name: group.title
                        size: 72
                        editable: group.canManage && !group.left
                        Layout.alignment: Qt.AlignHCenter
                    }
                    Label {
                        objectName: "group-title"
                        text: group.title
                        font.pixelSize: Theme.Title
                        font.weight: Font.DemiBold
                        horizontalAlignment: Text.AlignHCenter
                        wrap: true
                        Accessible.role: Accessible.Heading
                        Layout.fillWidth: true
                    }
                    Hint {
                        visible: text !== ""
                        text: group.myRole
                        Layout.alignment: Qt.AlignHCenter
                    }
                }
            }
        }
        Section {
            visible: group.left

            SectionRow {
                contentItem: Hint {
                    text: "You're not in this group any more. Its messages stay here until you delete the chat."
                    font.pixelSize: Theme.Body
                }
            }
        }
        Section {
            visible: group.canManage
            heading: "Group name"

            SectionRow {
                contentItem: TextField {
                    id: nameField

                    // Follows renames by other people, so that "Done" doesn't undo them.
                    readonly property string title: group.title
                    property string titleBefore

                    onTitleChanged: {
                        if (text === titleBefore)
                            text = title;
                        titleBefore = title;
                    }
                    objectName: "group-name"
                    placeholderText: "Group name"
                    onAccepted: change.rename(text)
                }
            }
        }
        GroupMembersSection {
            group: info.group
            onAddingWanted: info.cover(picker)
            onAdminWanted: (account, admin) => change.setAdmin(account, admin)
            onRemovalWanted: (account, name) => {
                removal.account = account;
                removal.name = name;
                removal.open();
            }
        }
        Section {
            visible: !group.left
            heading: "Catching up"
            footnote: "Messages you missed, and earlier ones, come from the members who are online, signed by whoever wrote them."

            SettingRow {
                label: sync.status

                Button {
                    objectName: "catch-up"
                    text: "Catch Up Now"
                    small: true
                    enabled: sync.canCatchUp
                    onClicked: sync.catchUp()
                }
            }
        }
        Section {
            heading: "Settings"
            footnote: group.canManage ? "Applies for everyone in the group." : "The owner and admins change these."

            SettingRow {
                label: "New members see earlier messages"

                Switch {
                    objectName: "group-history"
                    text: "New members see earlier messages"
                    on: group.history
                    enabled: group.canManage
                    onToggled: on => change.setHistory(on)
                }
            }
            TimerRow {
                names: "group-timer"
                seconds: group.timer
                enabled: group.canManage
                onChosen: seconds => change.setTimer(seconds)
            }
        }
        Section {
            visible: !group.left
            footnote: group.isMine ? "You own this group. If you leave, the admin who's been in longest owns it, or else the member who has." : ""

            ActionRow {
                name: "leave-group"
                text: "Leave Group"
                textColor: Theme.red
                onClicked: leaving.open()
            }
        }
        Section {
            ListRow {
                objectName: "group-files"
                verticalPadding: 13
                width: parent.width
                inCard: true
                text: "Files and Photos"
                onClicked: info.cover(files)

                contentItem: Row {
                    spacing: 8

                    Icon {
                        anchors.verticalCenter: parent.verticalCenter
                        name: "image"
                        size: 15
                        color: Theme.accent
                    }
                    Label {
                        text: "Files and Photos"
                        color: Theme.accent
                    }
                }
            }
        }
        Section {
            footnote: "No alerts for this chat on this device, and its messages aren't in the count."

            SettingRow {
                label: "Mute"

                Switch {
                    objectName: "mute"
                    text: "Mute"
                    on: chat.muted
                    onToggled: on => info.home.app.setMuted(group.chat, on)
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
        Hint {
            id: failure
            objectName: "group-failure"
            x: 10
            width: parent.width - 20
            visible: text !== ""
            text: change.failure
            color: Theme.redText
            Accessible.role: Accessible.AlertMessage
            onTextChanged: {
                if (text !== "")
                    Qt.callLater(page.show, failure);
            }
        }
    }
    Loader {
        active: info.over !== null
        anchors.fill: parent
        focus: active
        sourceComponent: info.over
        Keys.onEscapePressed: info.closeOver()
        onLoaded: item.forceActiveFocus()
    }
    Component {
        id: picker

        ContactPicker {
            app: info.home.app
            title: "Add Members"
            several: true
            most: group.room
            without: group.accounts
            onCancelled: info.closeOver()
            onPickedSeveral: accounts => {
                change.add(accounts);
                info.closeOver();
            }
        }
    }
    Component {
        id: files

        GroupFilesPage {
            group: info.group
            onClosed: info.closeOver()
        }
    }

    readonly property Group group: Group {
        id: group
        app: info.home.app
        chat: info.home.chat
    }
    readonly property ContactInfo chat: ContactInfo {
        id: chat
        home: info.home
    }
    readonly property GroupSync sync: GroupSync {
        id: sync
        group: info.group
    }
    readonly property GroupChange change: GroupChange {
        id: change
        group: info.group
    }
    // For the dialogs, which show their errors themselves.
    readonly property GroupChange decision: GroupChange {
        id: decision
        group: info.group
    }
    ConfirmDialog {
        id: removal

        property string account
        property string name

        errand: decision
        title: `Remove ${Texts.inSentence(name)}?`
        message: "They keep what they have; new messages and files don't reach them."
        confirmText: "Remove from Group"
        onConfirmed: decision.remove(account)
    }
    ConfirmDialog {
        id: leaving
        errand: decision
        title: `Leave ${Texts.inSentence(group.title)}?`
        message: "The others are told. You keep what's here, read only."
        confirmText: "Leave Group"
        onConfirmed: decision.leave()
    }
    DeleteChatDialog {
        id: deleteChat
        app: info.home.app
        chat: group.chat
        onDone: info.home.closePage()
    }
}
