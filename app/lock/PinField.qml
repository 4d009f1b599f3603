import QtQuick
import velmo

// A PIN field with its label above it. It isn't a TextField, because Qt gives the text of those to screen readers, can
// restore deleted text, and leaves it in memory.
Column {
    id: field

    required property TypedPin typed
    required property string label
    property string placeholder: label

    signal accepted()

    function takeFocus() { input.forceActiveFocus(); }
    function clearSelected() {
        if (input.selected)
            typed.clear();
        input.selected = false;
    }

    width: parent ? parent.width : 0
    spacing: 4

    Label {
        text: field.label
        font.pixelSize: Theme.Compact
        Accessible.ignored: true
    }
    Rectangle {
        id: input

        property bool selected: false

        objectName: field.objectName + "-input"
        width: 220
        height: 31
        radius: 7
        color: Theme.fillFaint
        border.width: activeFocus ? 2 : 1
        border.color: activeFocus ? Theme.accent : Theme.border
        activeFocusOnTab: true
        onActiveFocusChanged: selected = false
        Accessible.role: Accessible.EditableText
        Accessible.name: field.label
        // The desktop doesn't tell screen readers the name of a password field, so the description repeats it.
        Accessible.description: `${field.label}, ${field.typed.length} digits`
        Accessible.focusable: true
        Accessible.passwordEdit: true
        Keys.onReturnPressed: field.accepted()
        Keys.onEnterPressed: field.accepted()
        Keys.onPressed: event => {
            event.accepted = true;
            if (event.matches(StandardKey.SelectAll)) {
                selected = true;
            } else if (event.matches(StandardKey.Paste)) {
                field.clearSelected();
                field.typed.paste();
            } else if (event.key === Qt.Key_Backspace || event.key === Qt.Key_Delete) {
                selected ? field.clearSelected() : field.typed.erase();
            } else if (event.text >= " " && !(event.modifiers & Qt.ControlModifier)) {
                field.clearSelected();
                field.typed.type(event.text, event.nativeScanCode);
            } else {
                event.accepted = false;
            }
        }

        TapHandler {
            onTapped: input.forceActiveFocus()
        }
        HoverHandler {
            cursorShape: Qt.IBeamCursor
        }
        Label {
            x: 10
            anchors.verticalCenter: parent.verticalCenter
            visible: field.typed.length === 0
            text: field.placeholder
            color: Theme.textSecondary
            Accessible.ignored: true
        }
        Row {
            id: dots
            x: 10
            anchors.verticalCenter: parent.verticalCenter
            spacing: 4

            Repeater {
                model: field.typed.length
                Rectangle {
                    width: 8
                    height: 8
                    radius: 4
                    color: input.selected ? Theme.accent : Theme.text
                }
            }
        }
        Rectangle {
            x: dots.x + dots.width + (dots.width > 0 ? 3 : 0)
            anchors.verticalCenter: parent.verticalCenter
            visible: input.activeFocus
            width: 1
            height: 17
            color: Theme.text
        }
    }
}
