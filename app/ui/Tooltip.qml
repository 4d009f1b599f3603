import QtQuick
import QtQuick.Templates as T
import velmo

// The tooltip that Tips shows beside an item.
T.ToolTip {
    id: control

    delay: 600
    // Don't stay forever: the pointer may rest here while the user continues typing.
    timeout: 10000
    x: parent ? (parent.width - width) / 2 : 0
    y: parent ? parent.height + 6 : 0
    margins: 6
    horizontalPadding: 8
    verticalPadding: 5
    implicitWidth: Math.min(implicitContentWidth + leftPadding + rightPadding, 300)
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    closePolicy: T.Popup.CloseOnEscape | T.Popup.CloseOnPressOutside

    contentItem: Label {
        objectName: "tooltip-text"
        text: control.text
        font.pixelSize: Theme.Compact
        wrap: true
    }
    background: FloatingFace {
        radius: 6
    }
}
