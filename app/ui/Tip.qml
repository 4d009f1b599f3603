import QtQuick
import velmo

// Gives the item that holds it a tooltip.
HoverHandler {
    property string text
    // The pointer may still rest there when a dialog has been laid over it.
    readonly property bool wanted: hovered && parent.enabled

    onHoveredChanged: if (!hovered && parent.enabled) Tips.renew(parent)
    onWantedChanged: wanted ? Tips.show(parent, text) : Tips.hide(parent)
}
