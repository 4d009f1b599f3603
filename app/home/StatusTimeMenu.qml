import QtQuick
import velmo

// For how long the user wants to be in a state.
Menu {
    id: menu

    required property AppModel app
    required property int state

    Repeater {
        model: [
            { text: "For 15 Minutes", minutes: 15 },
            { text: "For 1 Hour", minutes: 60 },
            { text: "For 8 Hours", minutes: 8 * 60 },
            { text: "For 24 Hours", minutes: 24 * 60 },
            { text: "For 3 Days", minutes: 3 * 24 * 60 },
            { text: "Until I Change It", minutes: 0 }
        ]
        MenuItem {
            required property var modelData

            objectName: `${menu.objectName}-${modelData.minutes}`
            text: modelData.text
            onTriggered: menu.app.setState(menu.state, modelData.minutes)
        }
    }
}
