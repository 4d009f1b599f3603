import QtQuick
import velmo

// A row of a Section that holds a button.
SectionRow {
    id: control

    required property string text
    // The objectName of the button; the row itself has none.
    required property string name
    property color textColor: Theme.accent

    signal clicked()

    contentItem: Item {
        implicitHeight: button.implicitHeight

        TextButton {
            id: button
            objectName: control.name
            // Aligns the button's text with that of other rows.
            x: -leftPadding
            text: control.text
            textColor: control.textColor
            horizontalPadding: 6
            onClicked: control.clicked()
        }
    }
}
