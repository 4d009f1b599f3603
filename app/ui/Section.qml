import QtQuick
import velmo

// A card of rows with a heading above it and a note below it. All three are optional.
Column {
    id: section

    property string heading
    property string footnote
    default property alias rows: column.data

    width: parent ? parent.width : 0
    spacing: 6

    Label {
        x: 10
        width: parent.width - 20
        visible: text !== ""
        text: section.heading
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
        Accessible.role: Accessible.Heading
    }
    Rectangle {
        width: parent.width
        height: column.height + 2
        visible: column.height > 0
        radius: Theme.CardRadius
        color: Theme.card
        border.color: Theme.border

        Column {
            id: column
            x: 1
            y: 1
            width: parent.width - 2
        }
    }
    Hint {
        x: 10
        width: parent.width - 20
        visible: text !== ""
        text: section.footnote
    }
}
