import QtQuick
import velmo

// The dialogs that confirm opening a program and ask where to save a file.
Item {
    id: dialogs

    required property FileActions actions
    // Whether to use this window's own dialogs, which scripts can operate, instead of the desktop's.
    required property bool inWindow

    Connections {
        target: dialogs.actions
        function onProgramFound(name) {
            question.content.name = name;
            question.content.open();
        }
        function onPlaceWanted(suggestion) {
            place.open(suggestion);
        }
    }
    OnDemand {
        id: question

        ConfirmDialog {
            property string name

            title: `Open “${name}”?`
            message: "It's a program or a script: opening it runs it, and it can change anything on this PC. Open it only if you know what it is and trust who sent it."
            confirmText: "Open"
            onConfirmed: {
                close();
                dialogs.actions.openProgram();
            }
        }
    }
    OnDemand {
        id: replacement

        ConfirmDialog {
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
    }
    FilePicker {
        id: place
        inWindow: dialogs.inWindow
        kind: DesktopFileDialog.NewFile
        acceptLabel: "Save"
        onPicked: (files, inWindow) => {
            const file = files[0];
            const name = dialogs.actions.nameOf(file);
            if (!inWindow || name === "")
                return dialogs.actions.saveTo(file);
            const dialog = replacement.content;
            dialog.file = file;
            dialog.name = name;
            dialog.open();
        }
    }
}
