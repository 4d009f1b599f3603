import QtQuick
import QtQuick.Layouts
import velmo

// A row of a Section with a label at the left and its control at the right.
SectionRow {
    id: control

    required property string label
    default property alias controls: end.data

    contentItem: RowLayout {
        spacing: 12

        Label {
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
