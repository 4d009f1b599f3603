import QtQuick
import velmo

// The context menu of a text field. It is created when it is first opened.
Loader {
    id: loader

    // A TextField or a TextArea.
    required property Item field
    // Pastes files and pictures from the clipboard. `paste()` returns false if there is only text.
    property var paster: null
    // Provides undo and redo if the field itself doesn't.
    property var steps: field

    function pasteFiles() {
        return paster?.paste() ?? false;
    }
    function popup(x, y) {
        active = true;
        field.forceActiveFocus(Qt.MouseFocusReason);
        // Keeps the selection while the menu has the focus.
        field.persistentSelection = true;
        item.hasSelection = field.selectedText !== "";
        item.canUndo = steps.canUndo;
        item.canRedo = steps.canRedo;
        item.canPaste = field.canPaste || (paster?.canPaste() ?? false);
        item.popup(field, x, y);
    }

    Connections {
        target: loader.paster
        // The text comes later if the paster had to check for copied files first.
        function onTextPasted(text) {
            if (!loader.field.activeFocus)
                return;
            loader.field.remove(loader.field.selectionStart, loader.field.selectionEnd);
            loader.field.insert(loader.field.cursorPosition, text);
        }
    }

    active: false
    sourceComponent: Menu {
        id: menu

        // Set when the menu opens, because the field doesn't report a selection that was restored by undoing.
        property bool hasSelection: false
        property bool canPaste: false
        property bool canUndo: false
        property bool canRedo: false

        onClosed: loader.field.persistentSelection = false

        MenuItem {
            objectName: "undo"
            text: "Undo"
            enabled: menu.canUndo
            onTriggered: loader.steps.undo()
        }
        MenuItem {
            objectName: "redo"
            text: "Redo"
            enabled: menu.canRedo
            onTriggered: loader.steps.redo()
        }
        MenuSeparator {}
        MenuItem {
            objectName: "cut"
            text: "Cut"
            enabled: menu.hasSelection
            onTriggered: loader.field.cut()
        }
        MenuItem {
            objectName: "copy"
            text: "Copy"
            enabled: menu.hasSelection
            onTriggered: loader.field.copy()
        }
        MenuItem {
            objectName: "paste"
            text: "Paste"
            enabled: menu.canPaste
            onTriggered: {
                if (!loader.pasteFiles())
                    loader.field.paste();
            }
        }
        MenuItem {
            objectName: "select-all"
            text: "Select All"
            enabled: loader.field.length > 0
            onTriggered: loader.field.selectAll()
        }
    }
}
