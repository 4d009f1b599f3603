import QtQuick
import velmo

// Leaves the call. The host can also end it for everyone.
IconButton {
    id: control

    required property RunningCall call
    property bool opensUpwards: false

    text: "Leave call"
    symbol: "phone-off"
    size: 30
    iconSize: 0.45 * size
    iconColor: "white"
    color: Theme.red
    hoverColor: Qt.lighter(Theme.red, 1.08)
    onClicked: {
        if (!call.state.host)
            call.leave();
        else if (opensUpwards)
            menu.openAbove(control);
        else
            menu.popup(control, 0, height + 4);
    }

    readonly property Menu menu: Menu {
        id: menu

        MenuItem {
            objectName: "call-end-all"
            text: "Leave and End for Everyone"
            symbol: "phone-off"
            destructive: true
            onTriggered: control.call.endForEveryone()
        }
    }
}
