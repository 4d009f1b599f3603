import QtQuick
import velmo

// The menu that the right mouse button opens in a text field. It is made when it is first wanted.
Loader {
    id: loader

    // A TextField or a TextArea.
    required property Item field
    // Takes files and pictures from the clipboard. `paste()` is false when there is only text.
    property var paster: null
    // Who knows the user's last steps, where the field doesn't.
    property var steps: field

    function pasteFiles() {
        return paster?.paste() ?? false;
    }
    function popup(x, y) {
        active = true;
        field.forceActiveFocus(Qt.MouseFocusReason);
        // The field keeps its selection while the menu has the keyboard.
        field.persistentSelection = true;
        item.hasSelection = field.selectedText !== "";
        item.canUndo = steps.canUndo;
        item.canRedo = steps.canRedo;
        item.canPaste = field.canPaste || (paster?.canPaste() ?? false);
        item.popup(field, x, y);
    }

    Connections {
        target: loader.paster
        // It had to look at copied files first.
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

        // When it opened: the field doesn't tell of a selection that came by undoing.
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
