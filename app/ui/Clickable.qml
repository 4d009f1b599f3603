import QtQuick
import QtQuick.Templates as T
import velmo

// What everything that can be clicked has in common. Its text is also its name for screen readers.
T.AbstractButton {
    id: control

    // Shown while the pointer rests on it.
    property string tip
    property real radius: 6
    property color color: "transparent"
    property color hoverColor: Theme.fill

    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    // The Tab key reaches it, and a click leaves the caret where somebody writes.
    focusPolicy: Qt.TabFocus
    Keys.onReturnPressed: clicked()
    Keys.onEnterPressed: clicked()

    background: Rectangle {
        radius: control.radius
        color: control.hovered && control.enabled ? control.hoverColor : control.color

        FocusRing {
            anchors.fill: parent
            radius: parent.radius
            visible: control.visualFocus
        }
    }

    Tip {
        text: control.tip
        cursorShape: Qt.PointingHandCursor
    }
}
