import QtQuick
import velmo

// Asks for files to send.
Loader {
    id: picker

    // The dialog of this window, which a script can use, instead of the desktop's.
    required property bool inWindow
    property string acceptLabel

    signal picked(var files)

    function open() {
        if (!item)
            setSource("FileChoice.qml", { inWindow: inWindow, acceptLabel: acceptLabel });
        item.open();
    }

    Connections {
        target: picker.item
        function onAccepted() { picker.picked(picker.item.selectedFiles); }
    }
}
