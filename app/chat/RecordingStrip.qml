import QtQuick
import QtQuick.Layouts
import velmo

// Replaces the composer's text field while a voice note is recorded.
Rectangle {
    id: strip

    required property VoiceInput input
    readonly property bool recording: input.state === VoiceInput.Recording
    readonly property bool stopped: input.state === VoiceInput.Stopped

    implicitHeight: 40
    radius: 20
    color: Theme.fill

    RowLayout {
        anchors.fill: parent
        anchors.leftMargin: 14
        anchors.rightMargin: 14
        spacing: 10

        Icon {
            name: strip.recording ? "audio-waveform" : "mic-off"
            size: 16
            color: strip.recording || strip.stopped ? Theme.red : Theme.textSecondary
        }
        Row {
            visible: strip.recording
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
        Label {
            objectName: "recording-stopped"
            visible: !strip.recording
            text: strip.stopped ? "The microphone stopped. Send what was recorded, or cancel." : "Recording paused. Send it, or cancel."
            color: strip.stopped ? Theme.red : Theme.text
            font.pixelSize: Theme.Small
            wrap: true
            maximumLineCount: 2
            Accessible.role: Accessible.AlertMessage
            Layout.fillWidth: true
        }
        Label {
            objectName: "recording-time"
            text: strip.input.time
            font.pixelSize: 14
            Accessible.role: Accessible.StaticText
        }
        Item {
            visible: strip.recording
            Layout.fillWidth: true
        }
        TextButton {
            objectName: "recording-cancel"
            text: "Cancel"
            onClicked: strip.input.cancel()
        }
    }
}
