import QtQuick
import velmo

// The status of the call, and of what is shared in it.
Column {
    id: pills

    required property RunningCall call
    // The opacity of the first pill, which fades with the other controls.
    required property real statusOpacity
    readonly property var state: call.state

    spacing: 6

    CallPill {
        objectName: "call-status"
        anchors.horizontalCenter: parent.horizontalCenter
        opacity: pills.state.reconnecting ? 1 : pills.statusOpacity
        verticalPadding: 5
        spacing: 6
        color: Qt.rgba(0, 0, 0, 0.4)

        Icon {
            visible: pills.state.server
            anchors.verticalCenter: parent.verticalCenter
            name: "lock"
            size: 11
            color: "white"
        }
        Rectangle {
            visible: !pills.state.server
            anchors.verticalCenter: parent.verticalCenter
            width: 8
            height: 8
            radius: 4
            color: pills.state.onAir ? Theme.green : Theme.yellow
        }
        PillText {
            width: Math.min(implicitWidth, pills.width - 60)
            text: {
                const state = pills.state;
                if (state.reconnecting)
                    return "Connection lost. Reconnecting…";
                if (state.server)
                    return `${state.others + 1} in call · encrypted${state.host ? " · You're the host" : ""}`;
                if (!state.onAir)
                    return state.deserted ? "Waiting for others" : "Connecting…";
                return state.others === 1 ? `${Texts.inSentence(state.other)} · On air` : "On air";
            }
        }
    }
    CallPill {
        visible: pills.call.warning !== ""
        anchors.horizontalCenter: parent.horizontalCenter
        radius: 8
        horizontalPadding: 10
        verticalPadding: 4
        color: Qt.alpha(Theme.red, 0.85)

        PillText {
            width: Math.min(implicitWidth, pills.width - 20)
            text: pills.call.warning
            font.pixelSize: Theme.Small
            Accessible.role: Accessible.AlertMessage
        }
    }
    Loader {
        visible: active
        active: pills.state.screen
        anchors.horizontalCenter: parent.horizontalCenter
        sourceComponent: OwnScreenPill {
            share: pills.call.screenShare
            room: pills.width
        }
    }
    Repeater {
        model: pills.call.stage.closed

        CallPill {
            id: closed

            required property string modelData

            anchors.horizontalCenter: parent?.horizontalCenter
            verticalPadding: 4

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: "screen-share"
                size: 13
                color: "white"
            }
            PillText {
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(implicitWidth, pills.width - 140)
                text: `${Texts.inSentence(pills.call.nameOf(closed.modelData))}'s screen`
            }
            PillButton {
                objectName: "watch-" + closed.modelData
                text: "Watch"
                color: Theme.green
                Accessible.description: pills.call.nameOf(closed.modelData)
                onClicked: pills.call.stage.watch(closed.modelData, true)
            }
        }
    }
    CallPill {
        visible: pills.state.sound
        anchors.horizontalCenter: parent.horizontalCenter
        radius: 18
        horizontalPadding: 14
        verticalPadding: 7
        spacing: 10

        Icon {
            anchors.verticalCenter: parent.verticalCenter
            name: "volume-2"
            size: 14
            color: "white"
        }
        Column {
            anchors.verticalCenter: parent.verticalCenter

            PillText {
                readonly property string app: pills.state.soundApp

                width: Math.min(implicitWidth, pills.width - 140)
                text: app === "" ? "Sharing this PC's sound" : `Sharing ${Texts.inSentence(app)}'s sound`
                font.weight: Font.Medium
            }
            PillText {
                visible: pills.state.mic
                text: "Your mic is on: use headphones, or mute it"
                color: Qt.rgba(1, 1, 1, 0.75)
                font.pixelSize: Theme.Small
            }
        }
        PillButton {
            objectName: "sound-stop"
            anchors.verticalCenter: parent.verticalCenter
            text: "Stop"
            enabled: !pills.call.soundShare.busy
            Accessible.description: "Your sound"
            onClicked: pills.call.soundShare.stop()
        }
    }
    Repeater {
        model: pills.call.tiles

        CallPill {
            id: sound

            required property var item

            visible: item.sound && !item.own
            anchors.horizontalCenter: parent?.horizontalCenter
            horizontalPadding: 14
            spacing: 10

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: "music"
                size: 13
                color: "white"
            }
            PillText {
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(implicitWidth, 280, pills.width - 170)
                text: `${Texts.inSentence(sound.item.name)} is sharing `
                    + (sound.item.soundApp === "" ? "sound" : Texts.inSentence(sound.item.soundApp))
                font.weight: Font.Medium
            }
            Slider {
                objectName: "sound-volume-" + sound.item.peer
                anchors.verticalCenter: parent.verticalCenter
                width: 110
                label: "Volume of the shared sound"
                trackColor: Qt.rgba(1, 1, 1, 0.25)
                fillColor: "white"
                to: 1
                stepSize: 0.01
                current: sound.item.soundVolume
                onMovedTo: value => pills.call.setSoundVolume(sound.item.peer, value)
            }
        }
    }
    CallNotice {
        anchors.horizontalCenter: parent.horizontalCenter
        call: pills.call
        room: pills.width
    }
}
