import QtQuick
import velmo

// The two lines of text in a call's bar.
Column {
    id: text

    required property string title
    property string line
    // Whether screen readers read the line aloud as soon as it changes.
    property bool tellsNews: true
    // Items shown instead of the second line.
    property alias details: second.data

    Label {
        width: parent.width
        text: text.title
        font.weight: Font.DemiBold
        Accessible.role: Accessible.StaticText
    }
    Item {
        id: second
        width: parent.width
        height: label.height

        Label {
            id: label
            width: parent.width
            text: text.line
            color: Theme.textSecondary
            font.pixelSize: Theme.Small
            Accessible.role: text.tellsNews ? Accessible.AlertMessage : Accessible.StaticText
        }
    }
}
