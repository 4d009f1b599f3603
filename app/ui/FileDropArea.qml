import QtQuick

// Takes the files that somebody drops there.
DropArea {
    signal filesDropped(var files)

    // Who gives them as moved may delete them.
    function copy(drag) {
        if (drag.hasUrls)
            drag.accept(Qt.CopyAction);
        else
            drag.accepted = false;
    }

    onEntered: drag => copy(drag)
    onPositionChanged: drag => copy(drag)
    onDropped: drop => {
        copy(drop);
        filesDropped(drop.urls);
    }
}
