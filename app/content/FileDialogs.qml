import QtQuick
import QtQuick.Templates as T
import velmo

// What has to be asked before something is done with a file.
Item {
    id: dialogs

    required property FileActions actions
    // The dialogs of this window, which a script can use, instead of the desktop's.
    required property bool inWindow

    Connections {
        target: dialogs.actions
        function onProgramFound(name) {
            question.name = name;
            question.open();
        }
        function onPlaceWanted(suggestion) {
            if (!place.item)
                place.setSource("FileChoice.qml", { inWindow: dialogs.inWindow, acceptLabel: "Save", forSaving: true });
            place.item.selectedFile = suggestion;
            place.item.open();
            Qt.callLater(place.look);
        }
    }
    ConfirmDialog {
        id: question

        property string name

        title: `Open “${name}”?`
        message: "It's a program or a script: opening it runs it, and it can change anything on this PC. Open it only if you know what it is and trust who sent it."
        confirmText: "Open"
        onConfirmed: {
            close();
            dialogs.actions.openProgram();
        }
    }
    ConfirmDialog {
        id: replacement

        property url file
        property string name

        title: `Replace “${name}”?`
        message: "There is a file of that name already."
        confirmText: "Replace"
        onConfirmed: {
            close();
            dialogs.actions.saveTo(file);
        }
    }
    Loader {
        id: place

        // The desktop's dialog asks before a file is replaced. The one that Qt draws in this window doesn't.
        property bool drawnHere: false

        function look() { drawnHere = dialogs.T.Overlay.overlay.visible; }

        Connections {
            target: place.item
            function onAccepted() {
                const file = place.item.selectedFile;
                replacement.file = file;
                replacement.name = dialogs.actions.nameOf(file);
                if (place.drawnHere && replacement.name !== "")
                    replacement.open();
                else
                    dialogs.actions.saveTo(file);
            }
        }
    }
}
