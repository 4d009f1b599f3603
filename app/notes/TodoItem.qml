import QtQuick
import QtQuick.Layouts
import velmo

// A to-do in a list that can be edited.
Item {
    id: row

    required property Home home
    required property TodoLists lists
    required property string list
    required property var todo
    required property TodoMenu menu
    readonly property bool hasKeyboard: tick.activeFocus || text.activeFocus || message.activeFocus

    function showMessage() { home.openChat(home.chat, todo.message); }

    objectName: "todo-" + todo.id
    implicitHeight: line.implicitHeight + 6

    RowLayout {
        id: line
        y: 3
        width: parent.width
        spacing: 6

        TodoTick {
            id: tick
            objectName: "tick-" + row.todo.id
            done: row.todo.done
            Accessible.description: row.todo.text
            Layout.alignment: Qt.AlignTop
            onClicked: row.lists.setDone(row.todo.id, !row.todo.done)
        }
        Clickable {
            id: text
            objectName: "todo-text-" + row.todo.id
            visible: !edit.active
            text: row.todo.text
            padding: 2
            hoverColor: "transparent"
            cursorShape: Qt.IBeamCursor
            enabled: !row.todo.done
            Layout.fillWidth: true
            Layout.leftMargin: -padding // aligned with the text below it
            onClicked: row.lists.edit(row.todo.id)

            contentItem: Label {
                text: row.todo.text
                wrap: true
                font.pixelSize: 13
                font.strikeout: row.todo.done
                color: row.todo.done ? Theme.textSecondary : Theme.text
            }
        }
        TodoEdit {
            id: edit
            lists: row.lists
            edited: row.todo.id
            value: row.todo.text
            hint: "To-do"
            Layout.fillWidth: true
            onEnded: text.forceActiveFocus(Qt.TabFocusReason)
        }
        Loader {
            id: message
            visible: active
            active: row.todo.message !== ""
            sourceComponent: IconButton {
                objectName: "todo-msg-" + row.todo.id
                text: "Show the message it came from"
                symbol: "message-square-text"
                size: 22
                Accessible.description: row.todo.text
                onClicked: row.showMessage()
            }
        }
    }
    Keys.onPressed: event => {
        event.accepted = event.key === Qt.Key_Menu || (event.key === Qt.Key_F10 && event.modifiers & Qt.ShiftModifier);
        if (event.accepted)
            row.menu.openFor(row, row.width / 2, row.height);
    }
    RightClick {
        onTapped: eventPoint => row.menu.openFor(row, eventPoint.position.x, eventPoint.position.y)
    }
}
