import QtQuick
import QtQuick.Layouts
import velmo

// A row in the list of all chats' to-dos: see ChatTodoRow.
Loader {
    id: row

    required property Home home
    required property ChatTodos todos
    required property var line

    signal menuAsked(Item place, real x, real y)

    // Opens the chat with its to-dos next to it.
    function openChat() {
        home.openChat(line.chat);
        home.notes.showTodos();
    }

    sourceComponent: line.kind === ChatTodos.Chat ? chat : line.kind === ChatTodos.Title ? title : todo

    Component {
        id: chat

        Clickable {
            objectName: "todos-chat-" + row.line.chat
            text: row.line.text
            tip: "Open the chat"
            padding: 6
            topPadding: 14
            onClicked: row.openChat()

            contentItem: RowLayout {
                spacing: 6

                PersonAvatar {
                    identity: row.line.identity
                    name: row.line.text
                    size: 18
                }
                Icon {
                    visible: row.line.secret
                    name: "lock"
                    size: 11
                    color: Theme.textSecondary
                }
                Label {
                    text: row.line.text
                    font.weight: Font.DemiBold
                    Layout.fillWidth: true
                }
                Icon {
                    name: "chevron-right"
                    size: 12
                    color: Theme.textFaint
                }
            }
        }
    }
    Component {
        id: title

        Label {
            leftPadding: 6
            topPadding: 4
            text: row.line.text
            color: Theme.textSecondary
            font.pixelSize: Theme.Compact
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
        }
    }
    Component {
        id: todo

        Item {
            objectName: "todos-row-" + row.line.id
            implicitHeight: text.implicitHeight + 4

            TodoTick {
                id: tick
                objectName: "todos-tick-" + row.line.id
                x: 6
                done: row.line.done
                iconSize: 16
                Accessible.description: row.line.text
                onClicked: row.todos.setDone(row.line.id, !row.line.done)
            }
            Clickable {
                id: text
                objectName: "todos-text-" + row.line.id
                x: tick.x + tick.width + 4
                width: parent.width - x
                text: row.line.text
                padding: 2
                hoverColor: "transparent"
                enabled: !row.line.done
                onClicked: row.openChat()

                contentItem: Label {
                    text: row.line.text
                    wrap: true
                    font.strikeout: row.line.done
                    color: row.line.done ? Theme.textSecondary : Theme.text
                }
            }
            RightClick {
                onTapped: eventPoint => row.menuAsked(text, eventPoint.position.x - text.x, eventPoint.position.y)
            }
            Keys.onPressed: event => {
                event.accepted = event.key === Qt.Key_Menu || (event.key === Qt.Key_F10 && event.modifiers & Qt.ShiftModifier);
                if (event.accepted)
                    row.menuAsked(text, 0, text.height);
            }
        }
    }
}
