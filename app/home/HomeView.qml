import QtQuick
import velmo

// What the window shows of an open account: the sidebar, and beside it a page or the open chat.
FocusScope {
    id: view

    required property Home home

    focus: true
    Keys.onEscapePressed: event => {
        event.accepted = home.page !== Home.NoPage;
        home.closePage();
    }

    Item {
        visible: view.home.onboarding === null && !view.home.picture
        enabled: !view.home.cropper.shown
        anchors.fill: parent

        Sidebar {
            id: sidebar
            home: view.home
            // In a small window the chat keeps its room.
            width: Math.min(view.home.sidebarWidth, Math.max(230, view.width - 420 - notes.width))
            height: parent.height
        }
        Item {
            anchors.fill: parent
            anchors.leftMargin: sidebar.width

            EmptyState {
                visible: view.home.page === Home.NoPage && view.home.chat === ""
                anchors.centerIn: parent
                width: 300
                symbol: "messages-square"
                title: "No chat selected"
                hint: "Pick a chat, or add a contact to start one."
                iconSize: 44
            }
            ChatPane {
                id: pane
                home: view.home
                visible: view.home.visibleChat !== ""
                anchors.fill: parent
                anchors.rightMargin: notes.width
            }
            Loader {
                id: notes
                active: view.home.notes.shown && view.home.visibleChat !== ""
                anchors.right: parent.right
                width: active ? 300 : 0
                height: parent.height
                sourceComponent: SidePanel { home: view.home }
            }
            PageLoader {
                id: page
                home: view.home
                anchors.fill: parent
            }
        }
        SidebarEdge {
            home: view.home
            room: view.width
            x: sidebar.width - 3
            height: parent.height
        }
    }
    Loader {
        active: view.home.onboarding !== null
        anchors.fill: parent
        focus: active
        sourceComponent: OnboardingView { onboarding: view.home.onboarding }
    }
    Notice {
        text: view.home.notice
    }
    Loader {
        active: view.home.switcher !== null
        anchors.fill: parent
        sourceComponent: QuickSwitcherView {
            switcher: view.home.switcher
            onDismissed: view.home.toggleSwitcher()
        }
    }

    Loader {
        active: Boolean(view.home.picture)
        anchors.fill: parent
        sourceComponent: PictureViewer {
            home: view.home
            item: view.home.picture
            secret: pane.view.secret
        }
        onLoaded: item.forceActiveFocus()
    }

    Loader {
        active: view.home.cropper.shown
        anchors.fill: parent
        sourceComponent: PhotoCropperView { cropper: view.home.cropper }
        onLoaded: item.forceActiveFocus()
    }

    Binding {
        target: view.home
        property: "watched"
        value: view.Window.active
    }
    ActionHandler {
        action: ActionHandler.QuickSwitch
        onTriggered: view.home.toggleSwitcher()
    }
    ActionHandler {
        action: ActionHandler.OpenSettings
        onTriggered: view.home.togglePage(Home.Settings)
    }
    ActionHandler {
        action: ActionHandler.AllTodos
        onTriggered: view.home.togglePage(Home.Todos)
    }
    // What the user turns to gets the keyboard.
    Connections {
        target: view.home
        function onPageChanged() { view.takeFocus(); }
        function onChatOpened() { view.takeFocus(); }
        function onSwitcherChanged() { view.takeFocus(); }
        function onPictureChanged() { view.takeFocus(); }
    }
    Connections {
        target: view.home.cropper
        function onShownChanged() { view.takeFocus(); }
    }
    function takeFocus() {
        if (home.switcher !== null || home.picture || home.cropper.shown)
            return;
        const place = home.page !== Home.NoPage ? page : home.chat !== "" ? pane : view;
        place.forceActiveFocus();
    }
}
