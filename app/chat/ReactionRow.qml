import QtQuick
import velmo

// The quick reactions side by side. The arrow keys select one, and Enter reacts with it.
Row {
    id: emojis

    // The message, or undefined.
    required property var item
    // Returns the object name of an emoji's button, for tests and scripts.
    required property var nameOf
    // Whether the emoji selected by keyboard is highlighted.
    required property bool showsFocus
    property int index: 0

    signal picked(string emoji)

    function pick() {
        if (showsFocus)
            picked(buttons.itemAt(index).text);
    }

    spacing: 2
    Keys.onLeftPressed: index = (index + 5) % 6
    Keys.onRightPressed: index = (index + 1) % 6
    Keys.onReturnPressed: pick()
    Keys.onEnterPressed: pick()
    Keys.onSpacePressed: pick()

    Repeater {
        id: buttons
        model: ["👍", "❤️", "😂", "👀", "😢", "✅"]
        delegate: Clickable {
            id: button

            required property string modelData
            required property int index

            readonly property bool chosen: emojis.item?.reactions.some(group => group.mine && group.emoji === text) ?? false

            objectName: emojis.nameOf(text, index)
            text: modelData
            implicitWidth: 32
            implicitHeight: 32
            radius: 16
            color: chosen ? Qt.alpha(Theme.accent, 0.22) : "transparent"
            hoverColor: Theme.fill
            focusPolicy: Qt.NoFocus
            onClicked: emojis.picked(text)

            contentItem: Emoji {
                text: button.text
                font.pixelSize: 20
            }

            FocusRing {
                visible: emojis.showsFocus && emojis.index === button.index
                anchors.fill: parent
                radius: 16
            }
        }
    }
}
