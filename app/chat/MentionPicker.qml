import QtQuick
import QtQuick.Layouts
import velmo

// Suggests people while the user types a name after "@". The text field keeps the focus.
FloatingFace {
    id: picker

    required property Mentions mentions

    signal picked(int place)

    implicitHeight: list.height + 10
    radius: 12

    ListView {
        id: list
        x: 5
        y: 5
        width: parent.width - 10
        height: contentHeight
        interactive: false
        model: picker.mentions.suggestions
        delegate: Clickable {
            id: row

            required property var modelData
            required property int index
            readonly property bool isEveryone: modelData.account === ""

            // Screen readers follow the focus, which stays in the text field.
            readonly property string reached: index === picker.mentions.current ? text : ""
            onReachedChanged: ScreenReaders.tell(row, reached)

            objectName: "mention-" + index
            width: list.width
            implicitHeight: 36
            horizontalPadding: 10
            radius: 8
            text: modelData.name
            color: index === picker.mentions.current ? Qt.alpha(Theme.accent, 0.18) : "transparent"
            hoverColor: color
            focusPolicy: Qt.NoFocus
            onClicked: picker.picked(index)

            contentItem: RowLayout {
                spacing: 10

                Rectangle {
                    visible: row.isEveryone
                    implicitWidth: 26
                    implicitHeight: 26
                    radius: 13
                    color: Theme.accent

                    Icon {
                        anchors.centerIn: parent
                        name: "at-sign"
                        size: 14
                        color: "white"
                    }
                }
                Avatar {
                    visible: !row.isEveryone
                    identity: row.modelData.account
                    name: row.modelData.name
                    size: 26
                }
                Label {
                    text: row.modelData.name
                    Layout.fillWidth: true
                    Layout.maximumWidth: Math.ceil(implicitWidth)
                }
                Hint {
                    text: row.isEveryone ? "Notify everyone in this group" : row.modelData.givenName
                    wrap: false
                    Layout.fillWidth: true
                }
            }
        }
    }
}
