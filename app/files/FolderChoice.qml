import QtQuick.Dialogs

// Asks for a folder. Name this file to a Loader as text, as FileChoice.qml.
FolderDialog {
    // The dialog of this window, which a script can use, instead of the desktop's.
    required property bool inWindow

    options: inWindow ? FolderDialog.DontUseNativeDialog : 0
}
