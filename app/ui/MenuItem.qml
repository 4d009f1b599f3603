import QtQuick
import QtQuick.Templates as T
import velmo

T.MenuItem {
    id: control

    property string symbol: subMenu?.symbol ?? ""
    // The symbol only keeps its place, so that all texts stand in a line.
    property bool hidesSymbol: false
    // Instead of the symbol.
    property var image
    // A small second line.
    property string caption: subMenu?.caption ?? ""
    // For what can't be undone.
    property bool destructive: false

    readonly property color ink: highlighted ? "white" : destructive ? Theme.red : Theme.text

    implicitWidth: implicitContentWidth + leftPadding + rightPadding + (subMenu ? 20 : 0)
    implicitHeight: !visible ? 0 : caption !== "" ? 40 : 28
    horizontalPadding: 9
    hoverEnabled: menu?.followsPointer ?? false
    opacity: enabled ? 1 : 0.4
    // What screen readers do with it.
    function accessiblePressAction() {
        if (enabled)
            clicked();
    }
    function accessibleToggleAction() { accessiblePressAction(); }

    contentItem: Row {
        spacing: 9

        Icon {
            anchors.verticalCenter: parent.verticalCenter
            visible: control.symbol !== "" && !picture.active
            opacity: control.hidesSymbol ? 0 : 1
            name: control.symbol
            size: 14
            color: control.highlighted || control.destructive ? control.ink : Theme.textSecondary
        }
        Loader {
            id: picture
            anchors.verticalCenter: parent.verticalCenter
            visible: active
            active: control.image !== undefined
            sourceComponent: Picture {
                size: 16
                image: control.image
            }
        }
        Column {
            anchors.verticalCenter: parent.verticalCenter

            Label {
                text: control.text
                color: control.ink
            }
            Label {
                visible: text !== ""
                text: control.caption
                color: control.highlighted ? Qt.rgba(1, 1, 1, 0.8) : Theme.textSecondary
                font.pixelSize: Theme.Small
            }
        }
    }
    arrow: Icon {
        visible: control.subMenu !== null
        x: control.width - width - control.rightPadding + 3
        anchors.verticalCenter: parent.verticalCenter
        name: "chevron-right"
        size: 12
        color: control.highlighted ? "white" : Theme.textSecondary
    }
    background: Rectangle {
        radius: 5
        color: control.highlighted ? Theme.accent : "transparent"
    }
}
