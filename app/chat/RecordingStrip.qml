import QtQuick
import QtQuick.Layouts
import velmo

// Replaces the composer's text field while a voice note is recorded.
Rectangle {
    id: strip

    required property VoiceInput input
    readonly property bool recording: input.state === VoiceInput.Recording
    readonly property bool stopped: input.state === VoiceInput.Stopped
    // In a small window, the explanation stands above the rest. With notes open, there is only room for the time and the
    // button.
    readonly property bool inOneLine: explanation.implicitWidth + 170 <= width
    readonly property bool narrow: width < 190

    component Explanation: Label {
        objectName: "recording-stopped"
        text: strip.stopped ? "The microphone stopped. Send what was recorded, or cancel." : "Recording paused. Send it, or cancel."
        color: strip.stopped ? Theme.redText : Theme.text
        font.pixelSize: Theme.Small
        wrap: true
        Accessible.role: Accessible.AlertMessage
    }

    implicitHeight: column.height
    radius: 20
    color: Theme.fill

    Column {
        id: column
        x: strip.narrow ? 10 : 14
        width: parent.width - 2 * x

        Explanation {
            visible: !strip.recording && !strip.inOneLine
            width: parent.width
            topPadding: 8
        }
        RowLayout {
            width: parent.width
            height: 40
            spacing: strip.narrow ? 0 : 10

            Icon {
                visible: !strip.narrow
                name: strip.recording ? "audio-waveform" : "mic-off"
                size: 16
                color: strip.recording || strip.stopped ? Theme.red : Theme.textSecondary
            }
            Row {
                visible: strip.recording && !strip.narrow
                spacing: 2
                Layout.preferredHeight: 16

                Repeater {
                    model: [0.5, 0.8, 1, 0.8, 0.5]

                    Rectangle {
                        required property real modelData

                        anchors.verticalCenter: parent.verticalCenter
                        width: 3
                        height: Math.round(3 + 13 * Math.min(1, modelData * strip.input.level * 1.6))
                        radius: 1.5
                        color: Theme.red
                    }
                }
            }
            Explanation {
                id: explanation
                visible: !strip.recording && strip.inOneLine
                Layout.fillWidth: true
            }
            Label {
                objectName: "recording-time"
                text: strip.input.time
                font.pixelSize: 14
                Accessible.role: Accessible.StaticText
            }
            Item {
                visible: !explanation.visible
                Layout.fillWidth: true
            }
            TextButton {
                objectName: "recording-cancel"
                text: "Cancel"
                onClicked: strip.input.cancel()
            }
        }
    }
}
