import QtQuick
import velmo

// Takes the place of a list's title or a to-do's text while the user changes it. Enter keeps what stands there, and so
// does leaving the field.
Loader {
    id: edit

    required property TodoLists lists
    required property string edited
    required property string value
    required property string hint

    // By Enter or Escape: whoever works by keyboard goes on from there.
    signal ended()

    // Here, since the field goes with the edit.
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
        // Also said when the focus goes, and when another edit has taken over.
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
