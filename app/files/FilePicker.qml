import QtQuick
import QtQuick.Dialogs
import velmo

// Asks for files to send.
Loader {
    id: picker

    // The dialog of this window, which a script can use, instead of the desktop's.
    required property bool inWindow
    property string acceptLabel

    signal picked(var files)

    function open() {
        active = true;
        item.open();
    }

    active: false
    sourceComponent: FileDialog {
        fileMode: FileDialog.OpenFiles
        options: picker.inWindow ? FileDialog.DontUseNativeDialog : 0
        acceptLabel: picker.acceptLabel
        onAccepted: picker.picked(selectedFiles)
    }
}
