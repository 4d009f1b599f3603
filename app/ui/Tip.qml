import QtQuick
import velmo

// Gives the item that holds it a tooltip.
HoverHandler {
    property string text

    onHoveredChanged: hovered ? Tips.show(parent, text) : Tips.hide(parent)
}
