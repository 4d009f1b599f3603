import QtQuick
import QtQuick.Layouts
import velmo

// Edits a name for somebody that only the user sees.
ColumnLayout {
    id: editor

    required property AliasEdit edit

    spacing: 6
    Keys.onEscapePressed: edit.finish(false)

    RowLayout {
        spacing: 8

        TextField {
            objectName: "rename-input"
            text: editor.edit.text
            placeholderText: editor.edit.placeholder
            onTextEdited: editor.edit.text = text
            onAccepted: editor.edit.finish(true)
            Accessible.name: "Your name for them"
            Component.onCompleted: {
                forceActiveFocus();
                selectAll();
            }
            Layout.fillWidth: true
        }
        Button {
            objectName: "rename-cancel"
            text: "Cancel"
            small: true
            onClicked: editor.edit.finish(false)
        }
        Button {
            objectName: "rename-save"
            text: "Save"
            small: true
            primary: true
            onClicked: editor.edit.finish(true)
        }
    }
    Hint {
        text: editor.edit.hint
        Layout.fillWidth: true
    }
}
