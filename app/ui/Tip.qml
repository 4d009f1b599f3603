import QtQuick
import velmo

// Gives the item that holds it a tooltip.
HoverHandler {
    property string text
    // Somebody has pressed since the pointer came: it would lie over what the click opens, however late that comes.
    property bool spent: false
    // The pointer may still rest there when a dialog has been laid over it.
    readonly property bool wanted: hovered && parent.enabled && !spent

    onHoveredChanged: if (!hovered && parent.enabled) spent = false
    onWantedChanged: wanted ? Tips.show(parent, text) : Tips.hide(parent)
}
