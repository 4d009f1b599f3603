import QtQuick
import velmo

// The menu of a tile, which it keeps as it was.
Menu {
    property var tile

    function show(chosen, button, place) {
        tile = chosen;
        popup(button, place.x, place.y);
    }
}
