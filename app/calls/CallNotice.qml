import QtQuick
import velmo

// A short notice about the call that disappears after a moment.
CallPill {
    id: pill

    required property RunningCall call
    // The available width.
    required property real room

    visible: call.notice !== ""
    radius: 8
    horizontalPadding: 10
    verticalPadding: 4
    color: Qt.rgba(0, 0, 0, 0.6)

    PillText {
        objectName: "call-notice"
        width: Math.min(implicitWidth, pill.room - 20)
        text: pill.call.notice
        font.pixelSize: Theme.Small
        wrap: true
        Accessible.role: Accessible.AlertMessage
    }
}
