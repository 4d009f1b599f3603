import QtQuick
import velmo

// The menu for how long a status lasts.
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
