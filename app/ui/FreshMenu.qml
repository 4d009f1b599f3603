import QtQuick
import velmo

// A menu whose entries change from one time to the next. It is made anew each time that it opens: a menu doesn't keep the
// order of entries that come later.
Loader {
    readonly property bool opened: item !== null && item.opened

    function openAbove(place) {
        active = false;
        active = true;
        item.openAbove(place);
    }

    active: false
}
