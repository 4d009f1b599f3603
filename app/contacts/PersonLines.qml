import QtQuick
import QtQuick.Layouts
import velmo

// Somebody's name, what is to say about them, and the field for another name while the user writes one.
ColumnLayout {
    id: lines

    required property var item
    required property AliasEdit edit
    property int nameWeight: Font.Normal
    // In a narrow window the lines wrap, or end in "…".
    property bool wrap: false
    readonly property bool editing: edit.account === item.account

    // The user has written a name, or given it up. The keyboard needs a new place.
    signal edited()

    onEditingChanged: {
        if (edit.account === "")
            edited();
    }
    spacing: 0

    Label {
        text: lines.item.name
        font.weight: lines.nameWeight
        Accessible.role: Accessible.StaticText
        Layout.fillWidth: true
    }
    Repeater {
        model: lines.item.lines

        Hint {
            required property string modelData

            text: modelData
            wrap: lines.wrap
            Layout.fillWidth: true
        }
    }
    Loader {
        active: lines.editing
        visible: active
        sourceComponent: AliasEditor { edit: lines.edit }
        Layout.fillWidth: true
        Layout.topMargin: 6
    }
}
