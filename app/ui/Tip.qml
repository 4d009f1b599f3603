import QtQuick
import velmo

// Adds a tooltip to the item that contains it.
HoverHandler {
    property string text
    // A dialog may cover the item while the pointer still rests on it.
    readonly property bool wanted: hovered && parent.enabled

    onHoveredChanged: if (!hovered && parent.enabled) Tips.renew(parent)
    onWantedChanged: wanted ? Tips.show(parent, text) : Tips.hide(parent)
}
