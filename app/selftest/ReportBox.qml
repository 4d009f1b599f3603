import QtQuick
import QtQuick.Templates as T
import velmo

// Shows the lines of a report without wrapping them. The arrow keys scroll.
Rectangle {
    id: box

    required property var lines
    required property bool done

    function colorOf(line) {
        if (!done || line.startsWith("SKIP"))
            return Theme.textSecondary;
        return line.startsWith("FAIL") ? Theme.red : Theme.text;
    }

    // Scrolls to the first failure.
    function showFailure() {
        const line = lines.findIndex(text => text.startsWith("FAIL"));
        if (line < 0)
            return;
        column.forceLayout();
        view.scrollTo(0, column.children[line].y - column.padding);
    }

    onDoneChanged: Qt.callLater(showFailure)
    radius: 8
    color: Theme.fill
    border.color: Theme.border

    Flickable {
        id: view
        objectName: "selftest-lines"

        function scrollTo(x, y) {
            contentX = Math.max(0, Math.min(x, contentWidth - width));
            wheel.scrollTo(y);
        }

        anchors.fill: parent
        anchors.margins: 1
        contentWidth: column.width
        contentHeight: column.height
        interactive: false
        clip: true
        activeFocusOnTab: true
        boundsBehavior: Flickable.StopAtBounds
        T.ScrollBar.vertical: ScrollBar {}
        T.ScrollBar.horizontal: ScrollBar {}
        Accessible.role: Accessible.List
        Accessible.name: "Report"
        Keys.onPressed: event => {
            event.accepted = true;
            const line = 17, page = 0.9 * height;
            if (event.key === Qt.Key_Up)
                scrollTo(contentX, contentY - line);
            else if (event.key === Qt.Key_Down)
                scrollTo(contentX, contentY + line);
            else if (event.key === Qt.Key_Left)
                scrollTo(contentX - 40, contentY);
            else if (event.key === Qt.Key_Right)
                scrollTo(contentX + 40, contentY);
            else if (event.key === Qt.Key_PageUp)
                scrollTo(contentX, contentY - page);
            else if (event.key === Qt.Key_PageDown)
                scrollTo(contentX, contentY + page);
            else if (event.key === Qt.Key_Home)
                scrollTo(0, 0);
            else if (event.key === Qt.Key_End)
                scrollTo(0, contentHeight);
            else
                event.accepted = false;
        }

        WheelScroll {
            id: wheel
            view: view
        }
        Column {
            id: column
            padding: 10

            Repeater {
                model: box.lines

                Code {
                    required property string modelData

                    text: modelData === "" ? " " : modelData
                    color: box.colorOf(modelData)
                    lineHeight: 17
                    lineHeightMode: Text.FixedHeight
                }
            }
        }
    }
    FocusRing {
        anchors.fill: parent
        radius: parent.radius
        visible: view.activeFocus
    }
}
