import QtQuick
import QtQuick.Dialogs
import velmo

// The dialog for files that this window draws. See FilePicker.qml.
//
// Qt's dialog keeps a row, not a file: when another file comes into the folder, that row may name one which the user has
// never chosen. Then nothing is picked.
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
    // By a click on a file, say. One on the button that ends the choice chooses nothing more.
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
            chosen = currentFile; // the first one, when a folder opens
    }
    onAccepted: {
        if (saves || !isHere(chosen) || selectedFile == chosen)
            picked([selectedFile]);
    }
}
