import QtQuick
import QtQuick.Layouts
import velmo

// A row of a Section with a label on the left and its controls on the right, or below the label if they don't fit
// beside it.
SectionRow {
    id: control

    required property string label
    default property alias controls: end.data

    contentItem: GridLayout {
        columns: label.implicitWidth + columnSpacing + end.implicitWidth > width ? 1 : 2
        columnSpacing: 12
        rowSpacing: 6

        Label {
            id: label
            text: control.label
            Layout.fillWidth: true
        }
        Row {
            id: end
            spacing: 12
            Layout.minimumHeight: 22
        }
    }
}
