import QtQuick
import velmo

// The context menu of a tile. It keeps its own copy of the tile, which may change while the menu is open.
Menu {
    property var tile

    function show(chosen, button, place) {
        tile = chosen;
        popup(button, place.x, place.y);
    }
}
