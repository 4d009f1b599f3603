import QtQuick
import velmo

// Lies over a message while several are picked out: a click anywhere on it picks it or leaves it.
Clickable {
    id: mark

    required property Item row

    readonly property bool picked: row.view.selection.messages.includes(row.item.id)

    objectName: "pick-" + row.item.id
    text: "Select"
    radius: 0
    color: picked ? Qt.alpha(Theme.accent, 0.1) : "transparent"
    hoverColor: color
    focusPolicy: row.buttonFocus
    onClicked: row.view.selection.toggle(row.item)
    checkable: true
    isOn: picked

    contentItem: Item {
        Icon {
            x: 18
            y: mark.row.contentTop - mark.row.messageTop + (mark.row.item.startsGroup ? 9 : 1)
            name: mark.picked ? "circle-check" : "circle"
            size: 18
            color: mark.picked ? Theme.accent : Theme.textFaint
        }
    }
}
