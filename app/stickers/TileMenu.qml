import QtQuick
import velmo

// The menu of a tile, which it keeps as it was.
Menu {
    property var tile

    function show(tile, button, place) {
        this.tile = tile;
        popup(button, place.x, place.y);
    }
}
