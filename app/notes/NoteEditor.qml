import QtQuick
import QtQuick.Templates as T
import velmo

// The editor for a chat's shared note, which several people can edit at once.
Item {
    id: editor

    required property Home home
    required property string chat

    readonly property SharedNote note: SharedNote {
        home: editor.home
        chat: editor.chat
        field: area
    }

    Flow {
        id: people
        x: 12
        y: 12
        width: parent.width - 24
        spacing: 4

        Row {
            visible: !editor.note.connected && !editor.note.byCopies && editor.note.notice === ""
            padding: 2 // matches the height of a person's name
            spacing: 5

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: "ellipsis"
                size: 12
                color: Theme.textSecondary
            }
            Hint { text: "Connecting…" }
        }
        Hint {
            objectName: "note-by-copies"
            visible: editor.note.byCopies && editor.note.notice === ""
            padding: 2
            text: "Others see it when you pause"
        }
        Hint {
            visible: editor.note.connected && writers.count === 0
            padding: 2
            text: "Only you have it open"
        }
        Repeater {
            id: writers
            model: editor.note.writers

            NoteWriterChip {
                required property var item
                writer: item
                widest: people.width
            }
        }
    }
    Rectangle {
        anchors.fill: parent
        anchors.margins: 12
        anchors.topMargin: people.y + people.height + 8
        anchors.bottomMargin: footnote.visible ? footnote.height + 20 : 12
        radius: 10
        color: Theme.fillFaint
        border.width: area.activeFocus ? 2 : 0
        border.color: Theme.accent

        Flickable {
            id: scroll
            anchors.fill: parent
            anchors.margins: 2
            interactive: false
            clip: true
            boundsBehavior: Flickable.StopAtBounds
            T.ScrollBar.vertical: ScrollBar {}

            T.TextArea.flickable: LongTextArea {
                id: area

                objectName: "note-editor"
                focus: true
                textFormat: TextEdit.PlainText
                wrapMode: TextEdit.Wrap
                selectByMouse: true
                font: Theme.font(14)
                color: Theme.text
                selectionColor: Theme.accent
                selectedTextColor: "white"
                leftPadding: 6
                rightPadding: 6
                // Leaves room for other people's names above their carets.
                topPadding: 16
                bottomPadding: 4
                Accessible.name: "Shared note"
                onTextChanged: Qt.callLater(tellSelection)
                onSelectionStartChanged: Qt.callLater(tellSelection)
                onSelectionEndChanged: Qt.callLater(tellSelection)
                Keys.onShortcutOverride: event => event.accepted = event.matches(StandardKey.Undo) || event.matches(StandardKey.Redo)
                Keys.onPressed: event => {
                    event.accepted = true;
                    if (event.matches(StandardKey.Undo))
                        editor.note.undo();
                    else if (event.matches(StandardKey.Redo))
                        editor.note.redo();
                    else
                        event.accepted = false;
                }
                Keys.onTabPressed: nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason)
                Keys.onBacktabPressed: nextItemInFocusChain(false).forceActiveFocus(Qt.BacktabFocusReason)
                onReleased: event => {
                    if (event.button === Qt.RightButton)
                        menu.popup(event.x, event.y);
                }
                onActiveFocusChanged: Qt.callLater(tellSelection)

                function tellSelection() {
                    if (activeFocus)
                        editor.note.select(selectionStart, selectionEnd);
                    else
                        editor.note.deselect();
                }

                WritingStyle {
                    text: area.textDocument
                    lineHeight: 18
                }
                HoverHandler { cursorShape: Qt.IBeamCursor }
                EditMenu {
                    id: menu
                    field: area
                    steps: editor.note
                }
                Repeater {
                    model: editor.note.writers

                    NoteMark {
                        required property var item
                        writer: item
                        field: area
                    }
                }
                Label {
                    visible: area.length === 0 && area.preeditText === ""
                    x: area.leftPadding
                    y: area.topPadding
                    width: parent.width - 12
                    wrap: true
                    text: editor.note.byCopies ? "Write here: everyone in this chat sees it when you pause."
                        : "Write here: everyone in this chat sees it as you type."
                    color: Theme.textSecondary
                    font.pixelSize: 14
                    Accessible.ignored: true
                }
            }
            WheelScroll { view: scroll }
        }
    }
    Hint {
        id: footnote
        objectName: "note-footnote"
        // In a small window under a call, the text gets the space.
        visible: editor.note.notice !== "" || editor.height > 200
        x: 12
        width: parent.width - 24
        anchors.bottom: parent.bottom
        anchors.bottomMargin: 12
        color: editor.note.notice !== "" ? Theme.redText : Theme.textSecondary
        text: editor.note.notice !== "" ? editor.note.notice
            : editor.note.byCopies ? "Everyone in this chat can edit it. Your devices keep it."
            : "Everyone in this chat can edit it, live. It goes through the server only while someone has it open; your devices keep it."
    }
}
