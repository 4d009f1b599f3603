import QtQuick
import velmo

// Asks for files, a folder or the place for a new file. It uses the desktop's dialog, or one drawn in this window if
// the desktop has none.
Item {
    id: picker

    // Whether to use this window's own dialog, which scripts can operate.
    required property bool inWindow
    property int kind: DesktopFileDialog.Files
    property string acceptLabel

    // Only the desktop's dialog has already asked before replacing a file.
    signal picked(var files, bool inWindow)

    // Whether the window lost or got the keyboard while the desktop was asked. Then there was a dialog, even if the
    // desktop says there was none: GNOME does so when the user closes it by Escape.
    property bool appeared
    Window.onActiveChanged: appeared = true

    function open(suggestion = "") {
        drawn.suggestion = suggestion;
        appeared = false;
        if (inWindow)
            drawn.open();
        else
            desktop.ask(kind, acceptLabel, Window.window, suggestion);
    }
    function close() {
        desktop.close();
        drawn.item?.close();
    }

    DesktopFileDialog {
        id: desktop
        onChosen: files => picker.picked(files, false)
        onMissing: {
            if (!picker.appeared)
                drawn.open();
        }
    }
    Loader {
        id: drawn

        property url suggestion

        function open() {
            if (!item && picker.kind === DesktopFileDialog.Folder)
                setSource("FolderChoice.qml", { acceptLabel: picker.acceptLabel });
            else if (!item)
                setSource("FileChoice.qml", { acceptLabel: picker.acceptLabel, kind: picker.kind });
            item.ask(suggestion);
        }
        Connections {
            target: drawn.item
            function onPicked(files) { picker.picked(files, true); }
        }
    }
}
