import QtQuick
import QtQuick.Templates as T
import velmo

// A row of a Section that shows something. Its content goes into contentItem.
T.Control {
    id: control

    // As wide as the column of the section.
    width: parent ? parent.width : 0
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    horizontalPadding: 12
    verticalPadding: 9

    Divider {
        width: parent.width
        visible: control.y > 0
    }
}
