import QtQuick
import QtQuick.Layouts
import velmo

// The bar for writing messages.
FocusScope {
    id: bar

    required property ChatView view
    readonly property Composer composer: view.composer
    readonly property bool editing: composer.task === Composer.Editing
    readonly property VoiceInput voice: view.voiceInput
    readonly property bool recording: voice.state !== VoiceInput.Idle
    readonly property bool blank: composer.blank && !input.composing
    // Voice notes can only be recorded while the composer is empty.
    readonly property bool canRecord: !recording && !editing && blank && view.attachments.box === null
    // In a small window with notes open, the text has priority: the sticker button is hidden first, then the file
    // button.
    readonly property bool hasRoomForStickers: width >= 290
    readonly property bool hasRoomForFiles: width >= 240

    function send() {
        input.takeFocus();
        composer.send();
    }

    // Enter answers a ringing call if there is nothing to send, and accepts a suggested name before it sends anything.
    function accept() {
        if (composer.blank && !editing && view.home.watched && view.home.calls.answerRinging())
            return;
        if (!composer.pickMention())
            send();
    }
    function takeFocus() {
        if (recording)
            sendVoice.forceActiveFocus(Qt.OtherFocusReason);
        else
            input.takeFocus();
    }

    implicitHeight: view.group.left ? 48 : column.height + 20
    // The composer usually has the focus, even while the user reads, so Page Up and Page Down scroll the messages.
    Keys.onPressed: event => {
        const pages = event.key === Qt.Key_PageUp ? -1 : event.key === Qt.Key_PageDown ? 1 : 0;
        if (pages !== 0)
            view.list.turnPage(pages);
        event.accepted = pages !== 0;
    }

    FilePicker {
        id: picker
        inWindow: bar.view.home?.scripted ?? false
        acceptLabel: "Send"
        onPicked: files => bar.view.attachments.add(files)
    }
    OnDemand {
        id: attachMenu

        Menu {
            MenuItem {
                objectName: "attach-files"
                text: "Photo or File…"
                symbol: "paperclip"
                onTriggered: picker.open()
            }
            MenuItem {
                objectName: "attach-poll"
                enabled: !bar.view.secret
                text: "Poll"
                symbol: "chart-bar"
                onTriggered: bar.view.openPollForm()
            }
        }
    }
    Connections {
        target: bar.view
        function onChatChanged() { picker.close(); } // the files were meant for the previous chat
        function onComposerWanted() { bar.takeFocus(); }
    }
    Rectangle {
        anchors.fill: parent
        color: Theme.surface
    }
    Divider {
        width: parent.width
    }
    Row {
        visible: bar.view.group.left
        anchors.centerIn: parent
        spacing: 8

        Icon {
            anchors.verticalCenter: parent.verticalCenter
            name: "user-round-x"
            size: 15
            color: Theme.textSecondary
        }
        Label {
            objectName: "not-a-member"
            anchors.verticalCenter: parent.verticalCenter
            width: Math.min(implicitWidth, bar.width - x - 24)
            wrap: true
            text: "You're not in this group any more."
            color: Theme.textSecondary
            Accessible.role: Accessible.StaticText
        }
    }
    Column {
        id: column
        visible: !bar.view.group.left
        y: 8
        width: parent.width
        spacing: 6

        Label {
            objectName: "chat-notice"
            visible: text !== ""
            x: 16
            width: parent.width - 32
            text: bar.view.notice
            color: bar.view.noticeIsError ? Theme.redText : Theme.textSecondary
            font.pixelSize: Theme.Small
            wrap: true
            Accessible.role: Accessible.AlertMessage
        }
        Loader {
            active: bar.composer.mentions.suggestions.length > 0
            visible: active
            x: 10
            width: parent.width - 20
            sourceComponent: MentionPicker {
                mentions: bar.composer.mentions
                onPicked: place => bar.composer.pickMention(place)
            }
        }
        ViewLoader {
            shown: bar.composer.task !== Composer.Writing
            x: 14
            width: parent.width - 28
            onShownChanged: load("ComposerSubject.qml", { composer: bar.composer })
        }
        RowLayout {
            x: 12
            width: parent.width - 24
            spacing: 10

            IconButton {
                id: attach
                objectName: "attach"
                visible: bar.hasRoomForFiles
                text: "Attach"
                symbol: "plus"
                size: 40
                iconSize: 20
                color: Theme.fill
                hoverColor: Qt.alpha(Theme.text, 0.12)
                onClicked: attachMenu.content.openAbove(attach)
                Layout.alignment: Qt.AlignBottom
            }
            ViewLoader {
                shown: bar.recording
                onShownChanged: load("RecordingStrip.qml", { input: bar.voice })
                Layout.fillWidth: true
            }
            Rectangle {
                visible: !bar.recording
                implicitHeight: Math.max(40, input.implicitHeight)
                radius: 20
                color: Theme.fill
                border.width: bar.editing ? 1 : 0
                border.color: Qt.alpha(Theme.accent, 0.5)
                Layout.fillWidth: true

                TextBox {
                    id: input
                    name: "composer"
                    anchors.fill: parent
                    placeholderText: "Message"
                    paster: bar.view.attachments
                    value: bar.composer.text
                    onEdited: text => bar.composer.text = text
                    onDisplayTextChanged: bar.composer.mentions.follow(displayText)
                    onAccepted: bar.accept()
                    // The End key returns from an old message to the newest, as in the list.
                    Keys.onPressed: event => {
                        event.accepted = event.key === Qt.Key_End && !(event.modifiers & Qt.ShiftModifier) && bar.composer.text === "" && !input.composing;
                        if (event.accepted)
                            bar.view.list.scrollToNewest();
                    }
                    Keys.onUpPressed: event => {
                        event.accepted = bar.composer.mentions.step(-1) || bar.composer.editNewest();
                    }
                    Keys.onDownPressed: event => event.accepted = bar.composer.mentions.step(1)
                    Keys.onTabPressed: event => event.accepted = bar.composer.pickMention()
                }
            }
            IconButton {
                objectName: "stickers-button"
                visible: !bar.recording && !bar.view.secret && bar.hasRoomForStickers
                text: "Stickers and GIFs"
                symbol: "face-slightly-smiling"
                size: 40
                iconSize: 19
                color: Theme.fill
                hoverColor: Qt.alpha(Theme.text, 0.12)
                onClicked: bar.view.stickers.togglePanel()
                Layout.alignment: Qt.AlignBottom
            }
            IconButton {
                objectName: "record"
                visible: bar.canRecord
                text: "Record a voice message"
                symbol: "mic"
                size: 40
                iconSize: 18
                iconColor: "white"
                color: Theme.accent
                hoverColor: Qt.lighter(Theme.accent, 1.08)
                opacity: bar.voice.starting ? 0.5 : 1
                onClicked: bar.voice.start()
                Layout.alignment: Qt.AlignBottom
            }
            IconButton {
                id: sendVoice
                objectName: "send-voice"
                visible: bar.recording
                text: "Send voice note"
                symbol: "arrow-up"
                size: 40
                iconSize: 18
                iconColor: "white"
                color: Theme.accent
                hoverColor: Qt.lighter(Theme.accent, 1.08)
                onClicked: bar.voice.send()
                Layout.alignment: Qt.AlignBottom
            }
            IconButton {
                objectName: "send"
                visible: !bar.recording && !bar.canRecord
                text: bar.editing ? "Save" : "Send"
                symbol: bar.editing ? "check" : "arrow-up"
                size: 40
                iconSize: 18
                iconColor: enabled ? "white" : Theme.textFaint
                color: enabled ? Theme.accent : Theme.fill
                hoverColor: Qt.lighter(Theme.accent, 1.08)
                opacity: 1
                enabled: !bar.blank
                onClicked: bar.send()
                Layout.alignment: Qt.AlignBottom
            }
        }
    }
}
