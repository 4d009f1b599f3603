import QtQuick
import velmo

// A field for a PIN, with its label over it. It isn't a TextField: Qt hands the text of those to screen readers, and can
// bring back what was deleted.
Column {
    id: field

    required property PinForm form
    required property string label
    property string placeholder: label
    property string pin

    signal accepted()

    function takeFocus() { input.forceActiveFocus(); }
    function write(typed) {
        pin = (input.selected ? "" : pin) + typed;
        input.selected = false;
        form.forgetMessage();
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
        // The desktop tells screen readers no name of a field for passwords.
        Accessible.description: `${field.label}, ${field.pin.length} digits`
        Accessible.focusable: true
        Accessible.passwordEdit: true
        Keys.onReturnPressed: field.accepted()
        Keys.onEnterPressed: field.accepted()
        Keys.onPressed: event => {
            event.accepted = true;
            if (event.matches(StandardKey.SelectAll))
                selected = true;
            else if (event.matches(StandardKey.Paste))
                field.write(field.form.clipboard());
            else if (event.key === Qt.Key_Backspace || event.key === Qt.Key_Delete)
                selected ? field.write("") : field.pin = field.pin.slice(0, -1);
            else if (event.text >= " " && !(event.modifiers & Qt.ControlModifier))
                field.write(event.text);
            else
                event.accepted = false;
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
            visible: field.pin === ""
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
                model: Math.min(field.pin.length, 16)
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
