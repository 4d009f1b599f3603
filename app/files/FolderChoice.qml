import QtQuick.Dialogs

// The dialog for folders that this window draws. See FilePicker.qml.
FolderDialog {
    signal picked(var files)

    function ask() { open(); }

    options: FolderDialog.DontUseNativeDialog
    onAccepted: picked([selectedFolder])
}
