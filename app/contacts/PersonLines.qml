import QtQuick
import QtQuick.Layouts
import velmo

// A person's name and details, and a text field while the user is changing the name.
ColumnLayout {
    id: lines

    required property var item
    required property AliasEdit edit
    property int nameWeight: Font.Normal
    // Whether long lines wrap in a narrow window, instead of ending in "…".
    property bool wrap: false
    readonly property bool editing: edit.account === item.account

    // The user has saved or cancelled the new name, so the keyboard focus has to move elsewhere.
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
