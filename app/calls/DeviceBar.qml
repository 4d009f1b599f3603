import QtQuick
import velmo

// The controls of a call.
Rectangle {
    id: bar

    required property Home home
    required property RunningCall call
    // The width that it may take.
    required property real room
    readonly property var state: call.state
    readonly property bool hasPictures: !state.voiceChannel
    readonly property bool direct: !state.server

    readonly property int count: (hasPictures ? 6 : 3) + (direct ? 2 : 0) + (state.server && state.host ? 1 : 0)
    // The largest size and gap with which all of them fit.
    readonly property var measure: [[52, 16], [44, 12], [36, 10], [32, 6]].find(
        ([size, gap]) => room - 24 >= count * size + (count - 1) * gap + 28) ?? [32, 6]
    readonly property real size: measure[0]
    readonly property bool hovered: pointer.hovered
    readonly property bool menuOpen: devices.opened || sounds.opened || picker.opened || leave.menu.opened

    signal filesWanted()

    implicitWidth: row.width + 28
    implicitHeight: row.height + 20
    radius: height / 2
    color: "#2b2b2b"

    HoverHandler {
        id: pointer
    }
    Row {
        id: row
        anchors.centerIn: parent
        spacing: bar.measure[1]

        RoundToggle {
            objectName: "screen-mic"
            size: bar.size
            on: !bar.state.mic
            text: bar.state.mic ? "Mute" : "Unmute"
            symbol: bar.state.mic ? "mic" : "mic-off"
            onClicked: bar.call.setMicrophone(!bar.state.mic)
        }
        RoundToggle {
            id: deviceButton
            objectName: "screen-devices"
            size: bar.size
            on: false
            enabled: !bar.call.devices.busy
            text: "Microphone, speaker and camera"
            symbol: "settings-2"
            checkable: false
            onClicked: bar.call.devices.look()
        }
        RoundToggle {
            objectName: "screen-camera"
            visible: bar.hasPictures
            size: bar.size
            on: !bar.state.camera
            enabled: !bar.call.cameraBusy
            text: bar.state.camera ? "Turn off your camera" : "Turn on your camera"
            symbol: bar.state.camera ? "video" : "video-off"
            onClicked: bar.call.setCamera(!bar.state.camera)
        }
        RoundToggle {
            id: shareButton
            objectName: "screen-share"
            visible: bar.hasPictures
            size: bar.size
            on: bar.state.screen
            enabled: !bar.call.screenShare.busy
            text: bar.state.screen ? "Stop sharing your screen" : "Share your screen"
            symbol: bar.state.screen ? "screen-share-off" : "screen-share"
            onClicked: {
                if (bar.state.screen)
                    bar.call.screenShare.stop();
                else
                    picker.open();
            }
        }
        RoundToggle {
            id: soundButton
            objectName: "call-sound"
            visible: bar.hasPictures
            size: bar.size
            on: bar.state.sound
            enabled: !bar.call.soundShare.busy
            text: bar.state.sound ? "Stop sharing sound" : "Share an app's sound (music, a video)"
            symbol: "volume-2"
            onClicked: {
                if (bar.state.sound)
                    sounds.openAbove(soundButton);
                else
                    bar.call.soundShare.look();
            }
        }
        RoundToggle {
            objectName: "call-lock"
            visible: bar.state.server && bar.state.host
            size: bar.size
            on: bar.state.locked
            text: bar.state.locked ? "Unlock call" : "Lock call"
            symbol: bar.state.locked ? "lock" : "lock-open"
            onClicked: bar.call.setLocked(!bar.state.locked)
        }
        RoundToggle {
            objectName: "call-send-file"
            visible: bar.direct
            size: bar.size
            on: false
            text: "Send a file to everyone in the call"
            symbol: "file-up"
            checkable: false
            onClicked: bar.filesWanted()
        }
        RoundToggle {
            objectName: "call-chat"
            visible: bar.direct
            size: bar.size
            on: bar.call.chat.open
            text: "This call's chat"
            symbol: "messages-square"
            Accessible.description: bar.call.chat.unread > 0 ? `${bar.call.chat.unread} unread` : ""
            onClicked: bar.call.chat.open = !bar.call.chat.open

            CountBadge {
                objectName: "call-chat-unread"
                visible: !bar.call.chat.open && bar.call.chat.unread > 0
                anchors.right: parent.right
                anchors.rightMargin: -5
                y: -3
                count: bar.call.chat.unread
                most: 9
            }
        }
        HangUpButton {
            id: leave
            objectName: "screen-leave"
            size: bar.size
            opensUpwards: true
            call: bar.call
        }
    }
    FreshMenu {
        id: devices
        sourceComponent: DeviceMenu { devices: bar.call.devices }
    }
    FreshMenu {
        id: sounds
        sourceComponent: SoundMenu { call: bar.call }
    }
    SharePicker {
        id: picker
        share: bar.call.screenShare
        parent: shareButton
        x: (shareButton.width - width) / 2
        y: -height - 10
    }
    Connections {
        target: bar.call.devices
        function onFound() {
            if (deviceButton.visible && bar.visible)
                devices.openAbove(deviceButton);
        }
    }
    Connections {
        target: bar.call.soundShare
        function onFound() {
            if (soundButton.visible && bar.visible)
                sounds.openAbove(soundButton);
        }
    }
}
