import QtQuick
import velmo

// Replaces a list's title or a to-do's text while the user edits it. Enter saves the text, and so does leaving the
// field.
Loader {
    id: edit

    required property TodoLists lists
    required property string edited
    required property string value
    required property string hint

    // Emitted after Enter or Escape, so that keyboard users can continue from there.
    signal ended()

    // Outside the field, which is destroyed when the edit ends.
    function finish() {
        lists.finishEdit();
        ended();
    }
    function cancel() {
        lists.cancelEdit();
        ended();
    }

    active: lists.editing === edited
    visible: active

    sourceComponent: TextField {
        objectName: "todo-edit"
        text: edit.value
        placeholderText: edit.hint
        textSize: 13
        onTextEdited: edit.lists.write(text)
        // Also emitted when the field loses focus or another edit has begun.
        onEditingFinished: {
            if (edit.lists.editing === edit.edited)
                activeFocus ? edit.finish() : edit.lists.finishEdit();
        }
        Keys.onEscapePressed: edit.cancel()
        Component.onCompleted: {
            forceActiveFocus();
            selectAll();
        }
    }
}
