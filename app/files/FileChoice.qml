import QtQuick
import QtQuick.Dialogs
import velmo

// The file dialog that velmo draws in its own window. See FilePicker.qml.
// Qt's dialog remembers a row, not a file. When a new file appears in the folder, that row may hold a file that the
// user never chose. In that case nothing is picked.
FileDialog {
    id: dialog

    required property int kind
    readonly property bool saves: kind === DesktopFileDialog.NewFile
    property url chosen
    property InputWatch input: InputWatch {}

    signal picked(var files)

    function ask(suggestion) {
        if (suggestion != "")
            selectedFile = suggestion;
        chosen = "";
        open();
    }
    function isHere(file) {
        const path = file.toString();
        return path.slice(0, path.lastIndexOf("/")) === currentFolder.toString();
    }
    // Runs after user input, such as a click on a file. After a click on the accept button the dialog is already
    // hidden, and the choice stays as it is.
    function choose() {
        if (visible)
            chosen = currentFile;
    }

    fileMode: saves ? FileDialog.SaveFile : FileDialog.OpenFile
    options: FileDialog.DontUseNativeDialog
    onCurrentFileChanged: {
        if (input.userActs())
            Qt.callLater(choose);
        else if (!isHere(chosen))
            chosen = currentFile; // the first file, when a folder opens
    }
    onAccepted: {
        if (saves || !isHere(chosen) || selectedFile == chosen)
            picked([selectedFile]);
    }
}
