import QtQuick
import velmo

// Edits the emoji and the text that others see beside the user's name.
Page {
    id: page
    objectName: "status-page"

    required property Home home
    readonly property bool blank: Texts.isBlank(emoji.text) && Texts.isBlank(text.displayText)
    property int clearAfter: StatusEdit.DontClear

    function save() {
        if (!blank && !edit.busy)
            edit.save(emoji.text, text.text, clearAfter);
    }

    title: "Custom Status"
    buttons: [
        Button {
            objectName: "status-cancel"
            text: "Cancel"
            small: true
            onClicked: page.home.closePage()
        },
        Button {
            objectName: "status-save"
            text: "Save"
            small: true
            primary: true
            enabled: !page.blank && !edit.busy
            onClicked: page.save()
        }
    ]
    Component.onCompleted: {
        emoji.text = edit.emoji();
        text.text = edit.text();
        clearAfter = blank || edit.ends() ? StatusEdit.Today : StatusEdit.DontClear;
        text.forceActiveFocus();
    }

    readonly property StatusEdit edit: StatusEdit {
        id: edit
        app: page.home.app
        onDone: page.home.closePage()
    }
    Section {
        heading: "Custom status"
        footnote: "Your contacts and the people in your groups see it next to your name while you're online."

        SectionRow {
            contentItem: Column {
                spacing: 10

                Row {
                    width: parent.width
                    spacing: 10

                    TextField {
                        id: emoji
                        objectName: "status-emoji"
                        width: 44
                        placeholderText: "🙂"
                        Accessible.name: "Emoji"
                        onTextChanged: {
                            const last = edit.lastEmoji(emoji.text);
                            if (last !== emoji.text)
                                emoji.text = last;
                        }
                        onAccepted: page.save()
                    }
                    TextField {
                        id: text
                        objectName: "status-text"
                        width: parent.width - x
                        placeholderText: "What's up?"
                        onAccepted: page.save()
                    }
                }
                Flow {
                    width: parent.width
                    spacing: 6

                    Repeater {
                        model: ["💬", "🎮", "🎧", "💼", "📚", "🧗", "🏃", "🍕", "✈️", "🌴", "🤒", "😴"]

                        Clickable {
                            id: pick

                            required property int index
                            required property string modelData

                            objectName: "pick-emoji-" + index
                            text: modelData
                            radius: 8
                            horizontalPadding: 6
                            verticalPadding: 4
                            color: emoji.text === modelData ? Qt.alpha(Theme.accent, 0.25) : Theme.fill
                            hoverColor: color
                            contentItem: Emoji {
                                text: pick.text
                                font.pixelSize: 17
                            }
                            onClicked: emoji.text = modelData
                        }
                    }
                }
            }
        }
    }
    Section {
        SettingRow {
            label: "Clear after"

            Segments {
                objectName: "clear-after"
                options: ["Don't Clear", "30 Minutes", "1 Hour", "4 Hours", "Today", "This Week"]
                columns: page.width < 560 ? 3 : 6
                current: page.clearAfter
                onChosen: index => page.clearAfter = index
            }
        }
    }
    Section {
        visible: page.home.app.myStatusLine !== ""

        ActionRow {
            name: "clear-status"
            text: "Clear Custom Status"
            textColor: Theme.red
            onClicked: if (!edit.busy) edit.clear()
        }
    }
    Hint {
        objectName: "status-failure"
        width: parent.width
        visible: text !== ""
        text: edit.failure
        color: Theme.redText
        horizontalAlignment: Text.AlignHCenter
    }
}
