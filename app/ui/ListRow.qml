import QtQuick
import velmo

// A row that opens something. What it shows goes into contentItem; its text is only its name for screen readers.
Clickable {
    id: control

    property bool selected: false
    // A row of a Section: as wide as the card, with a line above all but the first.
    property bool inCard: false

    // The right mouse button, or a key for menus. At that place of the row.
    signal menuRequested(point place)

    radius: 8
    // Its face keeps off the round ends of a card.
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

        TapHandler {
            acceptedButtons: Qt.RightButton
            onTapped: eventPoint => control.menuRequested(eventPoint.position)
        }
    }

    Divider {
        width: parent.width
        visible: control.inCard && control.y > 0
    }
}
