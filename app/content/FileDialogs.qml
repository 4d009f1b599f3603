import QtQuick
import QtQuick.Dialogs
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
            place.active = true;
            place.item.selectedFile = suggestion;
            place.item.open();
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
    Loader {
        id: place
        active: false
        sourceComponent: FileDialog {
            fileMode: FileDialog.SaveFile
            options: dialogs.inWindow ? FileDialog.DontUseNativeDialog : 0
            onAccepted: dialogs.actions.saveTo(selectedFile)
        }
    }
}
