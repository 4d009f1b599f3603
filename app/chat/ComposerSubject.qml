import QtQuick
import QtQuick.Layouts
import velmo

// Shows the message that is being answered or edited, above the text.
RowLayout {
    id: bar

    required property Composer composer
    readonly property bool editing: composer.task === Composer.Editing

    spacing: 8

    Icon {
        name: bar.editing ? "pencil" : "reply"
        size: 14
        color: bar.editing ? Theme.accent : Theme.textSecondary
    }
    ColumnLayout {
        spacing: 0

        Label {
            visible: bar.editing
            text: "Editing"
            color: Theme.accent
            font.pixelSize: Theme.Small
            font.weight: Font.DemiBold
        }
        Label {
            objectName: "composer-subject"
            text: bar.composer.subject
            color: Theme.textSecondary
            font.pixelSize: Theme.Small
            Layout.fillWidth: true
        }
    }
    IconButton {
        objectName: bar.editing ? "cancel-edit" : "cancel-reply"
        text: bar.editing ? "Cancel editing (Esc)" : "Cancel reply (Esc)"
        symbol: "x"
        size: 20
        onClicked: bar.composer.cancel()
    }
}
