import velmo

// What the user chose in a dialog that Qt draws.
// Such a dialog remembers a row, not a file. When a new file appears in the folder, that row may hold a file that the
// user never chose.
InputWatch {
    id: choice

    required property var chooser
    // The file or folder in the selected row.
    required property url current
    property url made
    // The folder in which a row was selected last.
    property string folder

    function begin() {
        made = "";
        folder = chooser.currentFolder.toString();
    }
    // Whether the user chose this file, or left the choice to the dialog.
    function allows(file) { return !isHere(made) || file == made; }
    function isHere(file) {
        const path = file.toString();
        return path.slice(0, path.lastIndexOf("/")) === chooser.currentFolder.toString();
    }
    // Runs after user input, such as a click on a file. After a click on the accept button the dialog is already
    // hidden, and the choice stays as it is.
    function make() {
        const place = chooser.currentFolder.toString();
        if (chooser.visible)
            made = place === folder ? current : ""; // who enters a folder hasn't chosen anything in it yet
        folder = place;
    }

    onCurrentChanged: {
        if (userActs())
            Qt.callLater(make);
        else if (!isHere(made))
            made = current; // the first one, when a folder opens
    }
}
