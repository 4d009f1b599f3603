import QtQuick
import velmo

// A row of a Section that does something.
SectionRow {
    id: control

    required property string text
    // Of the button; the row itself has none.
    required property string name
    property color textColor: Theme.accent

    signal clicked()

    contentItem: Item {
        implicitHeight: button.implicitHeight

        TextButton {
            id: button
            objectName: control.name
            // Its words stand under those of other rows.
            x: -leftPadding
            text: control.text
            textColor: control.textColor
            horizontalPadding: 6
            onClicked: control.clicked()
        }
    }
}
