import QtQuick
import velmo

// What the call has to say for a moment.
CallPill {
    id: pill

    required property RunningCall call
    // The width that it may take.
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
