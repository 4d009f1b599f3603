import QtQuick
import QtQuick.Layouts
import velmo

// A row of a Section with a label at the left and its control at the right, or under it where both don't fit.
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
