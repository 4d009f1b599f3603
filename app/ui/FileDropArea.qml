import QtQuick

// Accepts dropped files.
DropArea {
    signal filesDropped(var files)

    // Files are always copied: if they were moved, the program they come from could delete them.
    function copy(drag) {
        if (drag.hasUrls && drag.supportedActions & Qt.CopyAction)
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
