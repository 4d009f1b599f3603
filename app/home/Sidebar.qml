import QtQuick
import QtQuick.Layouts
import velmo

// The left column, with the user and their chats.
Rectangle {
    id: sidebar

    required property Home home
    readonly property AppModel app: home.app
    readonly property bool offline: app.link !== AppModel.Connected

    color: Theme.sidebar

    // Ignores short disconnections, since showing them moves the chats.
    Timer {
        id: patience
        interval: 1000
        running: sidebar.offline
    }

    ColumnLayout {
        anchors.fill: parent
        anchors.rightMargin: 1
        spacing: 0

        SidebarHeader {
            home: sidebar.home
            Layout.fillWidth: true
        }
        SearchButton {
            objectName: "search-button"
            Layout.fillWidth: true
            Layout.leftMargin: 12
            Layout.rightMargin: 12
            Layout.bottomMargin: 8
            onClicked: sidebar.home.toggleSwitcher()
        }
        SidebarBanner {
            objectName: "link-state"
            visible: sidebar.offline && !patience.running
            symbol: "wifi-off"
            text: sidebar.app.link === AppModel.Connecting ? "Connecting…" : "Can't reach the server · trying again"
        }
        SidebarBanner {
            objectName: "disk-full"
            visible: sidebar.app.diskFull
            symbol: "circle-alert"
            text: "The drive is full: make some room for velmo"
            tip: "Files that come in wait until there's room again."
            color: Theme.orange
        }
        Loader {
            visible: active
            active: sidebar.home.lock.secretOpen
            Layout.leftMargin: 12
            Layout.bottomMargin: 8
            sourceComponent: Segments {
                objectName: "account"
                options: ["Public", "Secret"]
                current: sidebar.home.lock.secretShown ? 1 : 0
                onChosen: index => sidebar.home.lock.showAccount(index === 1)
            }
        }
        ChatList {
            id: chats
            home: sidebar.home
            visible: count > 0
            Layout.fillWidth: true
            Layout.fillHeight: true
        }
        Loader {
            visible: active
            active: chats.count === 0
            Layout.fillWidth: true
            Layout.fillHeight: true
            sourceComponent: Item {
                Column {
                    anchors.centerIn: parent
                    width: parent.width - 48
                    spacing: 14

                    EmptyState {
                        width: parent.width
                        symbol: "user-plus"
                        title: "No chats yet"
                        hint: "Add someone with your contact link or QR code."
                        iconSize: 36
                        titleSize: Theme.Subtitle
                        hintSize: Theme.Compact
                    }
                    Button {
                        objectName: "empty-add"
                        anchors.horizontalCenter: parent.horizontalCenter
                        text: "Add Contact"
                        primary: true
                        onClicked: sidebar.home.togglePage(Home.AddContact)
                    }
                }
            }
        }
        ViewLoader {
            shown: sidebar.home.updates.isNews
            onShownChanged: load("UpdateBanner.qml", { updates: sidebar.home.updates })
            Layout.fillWidth: true
            Layout.leftMargin: 8
            Layout.rightMargin: 8
            Layout.bottomMargin: 6
        }
        SidebarFooter {
            home: sidebar.home
            Layout.fillWidth: true
        }
    }
    Divider {
        width: 1
        height: parent.height
        anchors.right: parent.right
    }
}
