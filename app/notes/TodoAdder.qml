import QtQuick
import velmo

// The field for adding a to-do. Enter adds it, and the caret stays for the next one.
Item {
    id: adder

    required property TodoLists lists
    required property string list
    readonly property bool hasKeyboard: field.activeFocus

    function takeKeyboard() { field.forceActiveFocus(Qt.TabFocusReason); }

    implicitHeight: field.implicitHeight

    Icon {
        x: 4
        anchors.verticalCenter: parent.verticalCenter
        name: "plus"
        size: 14
        color: Theme.textFaint
    }
    TextField {
        id: field
        objectName: "todo-add-" + adder.list
        x: 28
        width: parent.width - 28
        bare: true
        textSize: 13
        placeholderText: "Add a to-do"
        onAccepted: if (adder.lists.add(adder.list, text)) clear()
    }
    Connections {
        target: adder.lists
        function onRefused(list, text) {
            if (list === adder.list)
                field.text = (text + " " + field.text).trim(); // the user may have begun the next one
        }
    }
}
