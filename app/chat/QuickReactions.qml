import QtQuick
import QtQuick.Templates as T
import velmo

// Six emoji above a message, to react with one of them.
T.Popup {
    id: strip

    required property ChatView view
    // The message to react to.
    property var item
    // The message's row has left the view, and may already show another message.
    readonly property bool lost: opened && (!parent.visible || parent.item.id !== item.id)

    // Closes later, because closing at once would change the properties that triggered this.
    onLostChanged: {
        if (lost)
            Qt.callLater(close);
    }

    // Opens at the given height within the row.
    function openOver(row, height, byKeyboard) {
        item = row.item;
        parent = row;
        y = height - 36;
        emojis.index = 0;
        emojis.showsChoice = byKeyboard;
        open();
    }

    objectName: "strip-" + (item?.id ?? "")
    x: (parent?.width ?? 0) - width - 108
    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    margins: 4
    padding: 3
    focus: true
    closePolicy: T.Popup.CloseOnEscape | T.Popup.CloseOnPressOutside

    background: Rectangle {
        radius: height / 2
        color: Theme.dark ? Theme.card : "white"
        border.color: Theme.border
    }
    contentItem: ReactionRow {
        id: emojis

        // Whether the selected emoji is highlighted. After opening by mouse, that starts with the first arrow key.
        property bool showsChoice: false

        item: strip.item
        showsFocus: activeFocus && showsChoice
        onIndexChanged: showsChoice = true
        nameOf: emoji => "se-" + (strip.item?.id ?? "") + "-" + emoji
        focus: true
        onPicked: emoji => {
            strip.view.actions.react(strip.item, emoji);
            strip.close();
        }
    }
}
