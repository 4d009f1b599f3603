import QtQuick
import QtQuick.Layouts
import velmo

// Shows the chat's next to-do above the messages.
Loader {
    id: bar

    required property Home home

    readonly property TodoLists lists: TodoLists {
        app: bar.home.app
        chat: bar.home.chat
    }

    active: home.chat !== "" && lists.next.id !== "" && !home.notes.shown
    height: active ? implicitHeight : 0
    sourceComponent: Rectangle {
        implicitHeight: row.implicitHeight + 12
        color: Theme.surface

        RowLayout {
            id: row
            x: 14
            y: 6
            width: parent.width - 28
            spacing: 8

            TodoTick {
                objectName: "todo-bar-tick"
                done: false
                iconSize: 16
                Accessible.description: bar.lists.next.text
                onClicked: bar.lists.setDone(bar.lists.next.id, true)
            }
            Clickable {
                objectName: "todo-bar"
                text: bar.lists.next.text
                tip: "Your to-dos for this chat (only you see them)"
                padding: 2
                Layout.fillWidth: true
                onClicked: bar.home.notes.showTodos()

                contentItem: RowLayout {
                    spacing: 8

                    Label {
                        text: bar.lists.next.text
                        font.pixelSize: Theme.Compact
                        Layout.fillWidth: true
                    }
                    Label {
                        visible: bar.lists.more > 0
                        text: bar.lists.more + " more"
                        color: Theme.textSecondary
                        font.pixelSize: Theme.Small
                    }
                    Icon {
                        name: "list-checks"
                        size: 14
                        color: Theme.textSecondary
                    }
                }
            }
        }
        Divider {
            width: parent.width
            anchors.bottom: parent.bottom
        }
    }
}
