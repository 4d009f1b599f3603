import QtQuick
import QtQuick.Templates as T
import velmo

T.MenuItem {
    id: control

    property string symbol
    // For what can't be undone.
    property bool destructive: false

    readonly property color ink: highlighted ? "white" : destructive ? Theme.red : Theme.text

    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: visible ? 28 : 0
    horizontalPadding: 9
    opacity: enabled ? 1 : 0.4

    contentItem: Row {
        spacing: 9

        Icon {
            anchors.verticalCenter: parent.verticalCenter
            visible: control.symbol !== ""
            name: control.symbol
            size: 14
            color: control.highlighted || control.destructive ? control.ink : Theme.textSecondary
        }
        Label {
            anchors.verticalCenter: parent.verticalCenter
            text: control.text
            color: control.ink
        }
    }
    background: Rectangle {
        radius: 5
        color: control.highlighted ? Theme.accent : "transparent"
    }
}
