import QtQuick
import QtQuick.Dialogs
import velmo

// The folder dialog that velmo draws in its own window. See FilePicker.qml.
FolderDialog {
    id: dialog

    property UserChoice choice: UserChoice {
        chooser: dialog
        current: dialog.selectedFolder
    }

    signal picked(var files)

    function ask() {
        open();
        choice.begin();
    }

    options: FolderDialog.DontUseNativeDialog
    onAccepted: {
        if (choice.allows(selectedFolder))
            picked([selectedFolder]);
    }
}
