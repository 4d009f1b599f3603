import QtQuick
import velmo

// The panel next to the open chat, with its shared note or the user's to-dos.
Rectangle {
    id: panel

    required property Home home
    readonly property NotesPanel notes: home.notes

    objectName: "notes-panel"
    color: Theme.background

    Divider {
        width: 1
        height: parent.height
    }
    Item {
        id: header
        width: parent.width
        height: Theme.HeaderHeight

        Segments {
            objectName: "notes-tab"
            visible: panel.notes.hasNote
            x: 12
            anchors.verticalCenter: parent.verticalCenter
            options: ["Prompt Editor", "My To-dos"]
            current: panel.notes.onTodos ? 1 : 0
            onChosen: index => index === 0 ? panel.notes.showNote() : panel.notes.showTodos()
        }
        Label {
            visible: !panel.notes.hasNote
            x: 12
            anchors.verticalCenter: parent.verticalCenter
            text: "My To-dos"
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
        }
        IconButton {
            objectName: "notes-close"
            anchors.right: parent.right
            anchors.rightMargin: 12
            anchors.verticalCenter: parent.verticalCenter
            text: "Hide the notes"
            symbol: "x"
            size: 24
            onClicked: panel.notes.toggle()
        }
        Divider {
            width: parent.width
            anchors.bottom: parent.bottom
        }
    }
    // Creates a new editor for each chat's note.
    Loader {
        readonly property string chat: panel.notes.noteChat

        anchors.fill: parent
        anchors.topMargin: header.height
        onChatChanged: {
            setSource("");
            if (chat !== "")
                setSource("NoteEditor.qml", { home: panel.home, chat: chat });
        }
    }
    ScrollArea {
        objectName: "todos"
        visible: panel.notes.onTodos
        anchors.fill: parent
        anchors.topMargin: header.height
        contentHeight: todos.height

        TodoListsView {
            id: todos
            x: 12
            width: parent.width - 24
            topPadding: 12
            bottomPadding: 12
            home: panel.home
            lists: TodoLists {
                app: panel.home.app
                chat: panel.home.chat
            }
        }
    }
}
