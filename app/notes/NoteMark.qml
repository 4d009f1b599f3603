import QtQuick
import velmo

// Shows another person's position in the note: their selection, caret, and name above it.
Item {
    id: mark

    required property var writer
    required property var field

    // Reading the field's size makes bindings update whenever the text is laid out again.
    function place(position) {
        field.width;
        field.contentHeight;
        field.contentWidth;
        return field.positionToRectangle(Math.min(position, field.length));
    }
    // The part of the line after the position, or before it. The text may run from right to left.
    function part(place, position, fromThere) {
        const left = field.leftPadding;
        const right = field.width - field.rightPadding;
        return field.isReadLeftwards(position) === fromThere
            ? Qt.rect(left, place.y, place.x - left, place.height)
            : Qt.rect(place.x, place.y, right - place.x, place.height);
    }
    readonly property rect from: place(writer.from)
    readonly property rect to: place(writer.to)
    readonly property bool oneLine: from.y === to.y
    readonly property rect first: oneLine
        ? Qt.rect(Math.min(from.x, to.x), from.y, Math.abs(to.x - from.x), from.height)
        : part(from, writer.from, true)
    readonly property rect last: part(to, writer.to, false)
    // Their name covers the line above.
    readonly property int moves: writer.moves
    onMovesChanged: naming.restart()
    Component.onCompleted: naming.restart()
    Timer {
        id: naming
        interval: 2000
    }
    readonly property color tint: Qt.rgba(writer.color.r, writer.color.g, writer.color.b, 0.22)

    objectName: "note-mark"
    visible: writer.present
    Accessible.ignored: true

    Rectangle {
        visible: mark.writer.from < mark.writer.to
        x: mark.first.x
        y: mark.first.y
        width: mark.first.width
        height: mark.first.height
        color: mark.tint
    }
    Rectangle {
        visible: !mark.oneLine
        x: mark.field.leftPadding
        y: mark.from.y + mark.from.height
        width: mark.field.width - mark.field.leftPadding - mark.field.rightPadding
        height: mark.to.y - y
        color: mark.tint
    }
    Rectangle {
        visible: !mark.oneLine
        x: mark.last.x
        y: mark.last.y
        width: mark.last.width
        height: mark.last.height
        color: mark.tint
    }
    Rectangle {
        x: mark.to.x
        y: mark.to.y
        width: 2
        height: Math.max(mark.to.height, 16)
        color: mark.writer.color
    }
    Rectangle {
        x: Math.max(0, Math.min(mark.to.x - 2, mark.field.width - 70))
        y: mark.to.y - 14
        width: Math.min(name.implicitWidth + 8, 128, mark.field.width - x)
        height: name.implicitHeight
        radius: 3
        color: mark.writer.color
        opacity: naming.running ? 1 : 0
        Behavior on opacity { NumberAnimation { duration: 150 } }

        Label {
            id: name
            x: 4
            width: parent.width - 8
            text: mark.writer.name
            color: "white"
            font.pixelSize: 10
            font.weight: Font.DemiBold
            Accessible.ignored: true
        }
    }
}
