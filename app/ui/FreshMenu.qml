import QtQuick
import velmo

// A menu whose entries change. It is recreated each time it opens, because an existing menu doesn't keep entries in
// order that are added later.
Loader {
    readonly property bool opened: item !== null && item.opened

    function openAbove(place) {
        active = false;
        active = true;
        item.openAbove(place);
    }

    active: false
}
