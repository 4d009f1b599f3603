import QtQuick
import velmo

// A voice note with its button and progress.
Rectangle {
    id: note

    // A MessageRow.
    required property Item row

    readonly property var file: row.item.file
    readonly property color tint: row.item.mine ? Theme.accent : Theme.text

    implicitHeight: 46
    radius: 18
    color: Theme.fill

    VoiceProgress {
        id: progress
        player: note.row.view.voice
        file: note.file
    }
    TransferProgress {
        id: transfer
        app: note.row.view.home.app
        file: note.file.id
    }
    Row {
        id: content
        x: 10
        width: parent.width - 20
        anchors.verticalCenter: parent.verticalCenter
        spacing: 10

        IconButton {
            objectName: "voice-" + note.file.id
            anchors.verticalCenter: parent.verticalCenter
            text: (progress.playing ? "Stop voice note, " : "Play voice note, ") + progress.time
            symbol: progress.playing ? "circle-pause" : "circle-play"
            size: 30
            iconSize: 30
            iconColor: note.tint
            opacity: note.file.here ? 1 : 0.4
            focusPolicy: note.row.buttonFocus
            onClicked: note.row.view.voice.toggle(note.file)
        }
        Icon {
            anchors.verticalCenter: parent.verticalCenter
            name: "audio-waveform"
            size: 18
            color: Theme.textSecondary
        }
        // Has the same size in every state.
        Item {
            anchors.verticalCenter: parent.verticalCenter
            width: content.width - x
            height: 26

            Label {
                objectName: "voice-time-" + note.file.id
                y: place.visible || way.visible ? 0 : (parent.height - height) / 2
                text: progress.time
                color: Theme.textSecondary
                font.pixelSize: 12
            }
            ProgressLine {
                id: place
                visible: progress.fraction >= 0
                anchors.bottom: parent.bottom
                width: parent.width
                height: 3
                fraction: progress.fraction
                fillColor: note.tint
            }
            ProgressLine {
                id: way
                visible: note.file.underway
                anchors.bottom: parent.bottom
                width: 60
                height: 3
                fraction: transfer.fraction
            }
        }
    }
}
