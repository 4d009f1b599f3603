import QtQuick
import QtQuick.Templates as T
import velmo

// Several lines to write in, without a face of its own. It grows with the text up to a height, and scrolls from there
// on. Enter gives `accepted`, and Shift+Enter a new line.
Flickable {
    id: box

    // By which tests and scripts find what has the caret.
    property alias name: area.objectName
    // The text to show. What somebody writes comes by `edited`, and this should follow.
    property string value
    property string placeholderText
    property int textSize: 15
    property int lineHeight: 20
    property real tallest: 200
    property real horizontalPadding: 12
    property real verticalPadding: 10
    // See EditMenu.
    property alias paster: menu.paster
    // Whether an input method holds a text that isn't written yet, and all that is seen with it.
    readonly property bool composing: area.preeditText !== ""
    readonly property string displayText: area.text.slice(0, area.cursorPosition) + area.preeditText
                                          + area.text.slice(area.cursorPosition)

    signal edited(string text)
    signal accepted()

    function takeFocus() { area.forceActiveFocus(); }

    function showValue() {
        if (area.text === value)
            return;
        area.text = value;
        area.cursorPosition = area.length;
    }

    onValueChanged: showValue()
    implicitHeight: Math.min(area.implicitHeight, tallest)
    interactive: false
    clip: true
    boundsBehavior: Flickable.StopAtBounds
    T.ScrollBar.vertical: ScrollBar {
        topPadding: 14
        bottomPadding: 14
        rightPadding: 4
    }

    T.TextArea.flickable: T.TextArea {
        id: area

        function enter(event) {
            if (event.modifiers & Qt.ShiftModifier) {
                remove(selectionStart, selectionEnd);
                insert(cursorPosition, "\n");
            } else if (!event.isAutoRepeat) {
                // A key that is held down would also send what comes into the box next.
                box.accepted();
            }
        }

        focus: true
        textFormat: TextEdit.PlainText
        wrapMode: TextEdit.Wrap
        selectByMouse: true
        font: Theme.font(box.textSize)
        color: Theme.text
        selectionColor: Theme.accent
        selectedTextColor: "white"
        leftPadding: box.horizontalPadding
        rightPadding: box.horizontalPadding
        topPadding: box.verticalPadding
        bottomPadding: box.verticalPadding
        implicitHeight: contentHeight + topPadding + bottomPadding
        onTextChanged: box.edited(text)
        Accessible.name: box.placeholderText
        Keys.forwardTo: [box]
        Keys.onPressed: event => event.accepted = event.matches(StandardKey.Paste) && menu.pasteFiles()
        Keys.onReturnPressed: event => enter(event)
        Keys.onEnterPressed: event => enter(event)
        Keys.onTabPressed: nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason)
        Keys.onBacktabPressed: nextItemInFocusChain(false).forceActiveFocus(Qt.BacktabFocusReason)

        WritingStyle {
            text: area.textDocument
            lineHeight: box.lineHeight
        }
        HoverHandler { cursorShape: Qt.IBeamCursor }
        onReleased: event => {
            if (event.button === Qt.RightButton)
                menu.popup(event.x, event.y);
        }
        EditMenu {
            id: menu
            field: area
        }
        Label {
            visible: area.length === 0 && !box.composing
            x: box.horizontalPadding
            y: box.verticalPadding
            text: box.placeholderText
            color: Theme.textSecondary
            font.pixelSize: box.textSize
            height: box.lineHeight
            verticalAlignment: Text.AlignBottom
            Accessible.ignored: true
        }
    }

    WheelScroll {
        view: box
    }
}
