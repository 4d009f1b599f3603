import QtQuick
import velmo

// The menu for the user's own status.
Menu {
    id: menu

    required property Home home
    readonly property AppModel app: home.app
    readonly property bool saysMore: app.myStatusLine !== ""
    readonly property StatusEdit edit: StatusEdit {
        app: menu.app
        onChanged: if (failure !== "") menu.home.showNotice(failure)
    }

    MenuItem {
        objectName: "status-online"
        text: "Online"
        symbol: menu.app.myState === PresenceDot.Online ? "check" : "circle"
        onTriggered: menu.app.setState(PresenceDot.Online)
    }
    StatusTimeMenu {
        app: menu.app
        objectName: "status-idle"
        title: "Idle"
        symbol: menu.app.myState === state ? "check" : "moon"
        state: PresenceDot.Idle
    }
    StatusTimeMenu {
        app: menu.app
        objectName: "status-dnd"
        title: "Do Not Disturb"
        caption: "Your alerts stay quiet"
        symbol: menu.app.myState === state ? "check" : "circle-minus"
        state: PresenceDot.DoNotDisturb
    }
    StatusTimeMenu {
        app: menu.app
        objectName: "status-invisible"
        title: "Invisible"
        caption: "You'll show as offline"
        symbol: menu.app.myState === state ? "check" : "eye-off"
        state: PresenceDot.Offline
    }
    MenuItem {
        objectName: "custom-status"
        text: menu.saysMore ? "Edit Custom Status…" : "Set a Custom Status…"
        symbol: "face-slightly-smiling"
        onTriggered: menu.home.openPage(Home.CustomStatus)
    }
    MenuItem {
        objectName: "clear-custom-status"
        visible: menu.saysMore
        text: "Clear Custom Status"
        symbol: "circle-x"
        onTriggered: menu.edit.clear()
    }
}
