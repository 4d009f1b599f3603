import QtQuick.Dialogs

// The folder dialog that velmo draws in its own window. See FilePicker.qml.
FolderDialog {
    signal picked(var files)

    function ask() { open(); }

    options: FolderDialog.DontUseNativeDialog
    onAccepted: picked([selectedFolder])
}
