import QtQuick
import QtQuick.Dialogs
import velmo

// The dialog for files that this window draws. See FilePicker.qml.
//
// Qt's dialog keeps the chosen row, not the chosen file: when another file comes into the folder, that row may name a
// file which the user has never chosen. Here the file counts.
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
    function chooseAgain() {
        if (visible && isHere(chosen) && currentFile != chosen)
            currentFile = chosen;
    }

    fileMode: saves ? FileDialog.SaveFile : FileDialog.OpenFile
    options: FileDialog.DontUseNativeDialog
    onCurrentFileChanged: {
        if (input.userActs() || !isHere(chosen))
            chosen = currentFile;
        else
            Qt.callLater(chooseAgain);
    }
    onAccepted: {
        if (saves || selectedFile == chosen)
            picked([selectedFile]);
    }
}
