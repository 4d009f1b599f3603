import QtQuick.Dialogs

// Asks for files, or for the place of one. Name this file to a Loader as text: then Qt's dialogs, which are large, are
// loaded when somebody needs them, not at the start.
FileDialog {
    // The dialog of this window, which a script can use, instead of the desktop's.
    required property bool inWindow
    property bool forSaving: false

    fileMode: forSaving ? FileDialog.SaveFile : FileDialog.OpenFiles
    options: inWindow ? FileDialog.DontUseNativeDialog : 0
}
