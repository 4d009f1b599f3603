import QtQuick
import QtQuick.Dialogs
import velmo

// The file dialog that velmo draws in its own window. See FilePicker.qml.
FileDialog {
    id: dialog

    required property int kind
    readonly property bool saves: kind === DesktopFileDialog.NewFile
    property UserChoice choice: UserChoice {
        chooser: dialog
        current: dialog.currentFile
    }

    signal picked(var files)

    function ask(suggestion) {
        if (suggestion != "")
            selectedFile = suggestion;
        open();
        choice.begin();
    }

    fileMode: saves ? FileDialog.SaveFile : FileDialog.OpenFile
    options: FileDialog.DontUseNativeDialog
    onAccepted: {
        if (saves || choice.allows(selectedFile))
            picked([selectedFile]);
    }
}
