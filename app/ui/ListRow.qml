import QtQuick
import velmo

// A row that opens something. Its content goes into contentItem; its text is only its name for screen readers.
Clickable {
    id: control

    property bool selected: false
    // The row is part of a Section: as wide as the card, with a line above all rows but the first.
    property bool inCard: false

    // The right mouse button or a menu key was pressed at this place in the row.
    signal menuRequested(point place)

    radius: 8
    // Keeps the background clear of the card's rounded corners.
    topInset: inCard ? 3 : 0
    bottomInset: topInset
    leftInset: topInset
    rightInset: topInset
    horizontalPadding: inCard ? 12 : 8
    verticalPadding: inCard ? 9 : 6
    color: selected ? Theme.accent : "transparent"
    hoverColor: selected ? Theme.accent : Theme.fillFaint
    Keys.onPressed: event => {
        event.accepted = event.key === Qt.Key_Menu || (event.key === Qt.Key_F10 && event.modifiers & Qt.ShiftModifier);
        if (event.accepted)
            menuRequested(Qt.point(width / 2, height / 2));
    }

    Item {
        anchors.fill: parent

        RightClick {
            onTapped: eventPoint => control.menuRequested(eventPoint.position)
        }
    }

    Divider {
        width: parent.width
        visible: control.inCard && control.y > 0
    }
}
