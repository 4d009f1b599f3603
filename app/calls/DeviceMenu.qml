import QtQuick
import velmo

// Chooses the microphone, the speaker and the camera of calls.
Menu {
    id: menu

    required property CallDeviceMenu devices

    component Choice: MenuItem {
        required property int index
        // { id, name, chosen }
        required property var modelData

        text: modelData.name
        symbol: "check"
        hidesSymbol: !modelData.chosen
        checkable: true
        checked: modelData.chosen
        // A click on the chosen one leaves it so.
        onToggled: checked = Qt.binding(() => modelData.chosen)
    }

    MenuCaption { text: "Microphone" }
    Repeater {
        model: menu.devices.microphones
        Choice {
            objectName: "microphone-" + index
            onTriggered: menu.devices.chooseMicrophone(modelData.id)
        }
    }
    MenuSeparator {}
    MenuCaption { text: "Speaker" }
    Repeater {
        model: menu.devices.speakers
        Choice {
            objectName: "speaker-" + index
            onTriggered: menu.devices.chooseSpeaker(modelData.id)
        }
    }
    MenuSeparator { visible: menu.devices.cameras.length > 0 }
    MenuCaption {
        visible: menu.devices.cameras.length > 0
        text: "Camera"
    }
    Repeater {
        model: menu.devices.cameras
        Choice {
            objectName: "camera-" + index
            onTriggered: menu.devices.chooseCamera(modelData.id)
        }
    }
}
