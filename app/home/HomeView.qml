import QtQuick
import velmo

// The window's content for an open account: the sidebar and, next to it, a page or the open chat.
FocusScope {
    id: view

    required property Home home

    focus: true
    Keys.onEscapePressed: event => {
        event.accepted = (calls.showsCall && home.calls.call.stage.restore()) || home.page !== Home.NoPage;
        home.closePage();
    }
    // Enter answers a ringing call only if the focused item doesn't use it. Text fields pass Enter on even if they do.
    function answer(event) {
        event.accepted = home.watched && !(Window.activeFocusItem instanceof TextInput) && home.calls.answerRinging();
    }
    Keys.onReturnPressed: event => answer(event)
    Keys.onEnterPressed: event => answer(event)
    Keys.onPressed: event => {
        const step = ({
            [Qt.Key_Equal]: ScreenZoom.In, [Qt.Key_Plus]: ScreenZoom.In, [Qt.Key_Minus]: ScreenZoom.Out,
            [Qt.Key_0]: ScreenZoom.ActualSize, [Qt.Key_9]: ScreenZoom.Fit })[event.key];
        event.accepted = step !== undefined && (event.modifiers & Qt.ControlModifier) !== 0
            && calls.showsCall && home.calls.call.stage.zoomScreen(step);
    }

    Item {
        visible: view.home.onboarding === null && !view.home.picture
        enabled: !view.home.cropper.shown
        anchors.fill: parent

        Sidebar {
            id: sidebar
            home: view.home
            // In a small window the sidebar shrinks, so that the chat keeps its width.
            width: Math.min(view.home.sidebarWidth, Math.max(230, view.width - 420 - notes.room))
            height: parent.height
        }
        Item {
            anchors.fill: parent
            anchors.leftMargin: sidebar.width

            CallArea {
                id: calls
                onFillsRoomChanged: Qt.callLater(view.followCall)
                onVacated: view.takeFocus()
                home: view.home
                room: parent.height
                width: parent.width
            }
            Loader {
                active: view.home.page === Home.NoPage && view.home.chat === "" && !calls.fillsRoom
                anchors.horizontalCenter: parent.horizontalCenter
                y: calls.height + (parent.height - calls.height - height) / 2
                width: 300
                sourceComponent: EmptyState {
                    symbol: "messages-square"
                    title: "No chat selected"
                    hint: "Pick a chat, or add a contact to start one."
                    iconSize: 44
                }
            }
            ChatPane {
                id: pane
                home: view.home
                visible: view.home.visibleChat !== "" && !calls.fillsRoom
                anchors.fill: parent
                anchors.topMargin: calls.height
                anchors.rightMargin: notes.room
            }
            Loader {
                id: notes
                // Whatever covers the chat also hides this panel, which stays open and keeps its state.
                readonly property bool open: view.home.notes.shown && view.home.chat !== ""
                readonly property bool inView: open && view.home.visibleChat !== "" && !calls.fillsRoom
                readonly property real room: inView ? width : 0
                // Whether the panel had the keyboard focus when a page opened.
                property bool goesOn: false

                visible: inView
                anchors.right: parent.right
                anchors.top: calls.bottom
                anchors.bottom: parent.bottom
                width: 300
                onOpenChanged: {
                    const hadKeyboard = activeFocus;
                    open ? setSource("SidePanel.qml", { home: view.home }) : setSource("");
                    if (hadKeyboard)
                        view.turn();
                }
            }
            PageLoader {
                id: page
                home: view.home
                anchors.fill: parent
                anchors.topMargin: calls.height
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
        readonly property Onboarding onboarding: view.home.onboarding

        anchors.fill: parent
        focus: onboarding !== null
        onOnboardingChanged: onboarding ? setSource("OnboardingView.qml", { onboarding: onboarding }) : setSource("")
    }
    Notice {
        text: view.home.notice
    }
    Loader {
        id: search
        readonly property QuickSwitcher switcher: view.home.switcher

        anchors.fill: parent
        onSwitcherChanged: switcher ? setSource("QuickSwitcherView.qml", { switcher: switcher }) : setSource("")
        onLoaded: view.lend(this)
        Connections {
            target: search.item
            function onDismissed() { view.home.toggleSwitcher(); }
        }
    }

    Loader {
        readonly property var picture: view.home.picture

        anchors.fill: parent
        onPictureChanged: picture ? setSource("PictureViewer.qml", { home: view.home, item: picture, secret: pane.view.secret }) : setSource("")
        onLoaded: view.lend(item)
    }

    ViewLoader {
        shown: view.home.cropper.shown
        anchors.fill: parent
        onShownChanged: load("PhotoCropperView.qml", { cropper: view.home.cropper })
        onLoaded: item.forceActiveFocus()
    }

    Binding {
        target: view.home
        property: "watched"
        value: view.Window.active
    }
    ActionHandler {
        action: ActionHandler.QuickSwitch
        enabled: !view.home.cropper.shown
        onTriggered: view.home.toggleSwitcher()
    }
    ActionHandler {
        action: ActionHandler.OpenSettings
        enabled: !view.home.cropper.shown
        onTriggered: view.home.togglePage(Home.Settings)
    }
    ActionHandler {
        action: ActionHandler.AllTodos
        enabled: !view.home.cropper.shown
        onTriggered: view.home.togglePage(Home.Todos)
    }
    // The quick switcher and the picture viewer borrow the keyboard focus. Afterwards it returns to the item that had
    // it.
    property Item lender: null
    function lend(place) {
        lender = Window.activeFocusItem;
        place.forceActiveFocus(Qt.PopupFocusReason);
    }
    function takeBack() {
        if (home.switcher !== null || home.picture)
            return;
        takeFocus();
        if (lender?.visible)
            lender.forceActiveFocus(Qt.PopupFocusReason);
    }
    // Moves the keyboard focus to what the user has opened. Back in a chat, they can go on writing.
    function turn() {
        takeFocus();
        if (pane.activeFocus)
            pane.goOnWriting();
    }
    Connections {
        target: view.home
        function onPageChanged() {
            notes.goesOn = notes.open && (notes.goesOn || notes.activeFocus);
            view.turn();
            if (notes.goesOn && view.home.page === Home.NoPage) {
                notes.goesOn = false;
                notes.forceActiveFocus();
            }
        }
        function onChatOpened() { view.turn(); }
        function onSwitcherChanged() { view.takeBack(); }
        function onPictureChanged() { view.takeBack(); }
    }
    Connections {
        target: view.home.cropper
        function onShownChanged() { view.takeFocus(); }
    }
    // Keeps the keyboard focus out of a chat that is hidden by a call.
    function followCall() {
        if (!calls.hasFocus())
            takeFocus();
    }
    function takeFocus() {
        if (home.switcher !== null || home.picture || home.cropper.shown)
            return;
        if (calls.fillsRoom)
            return calls.takeFocus();
        const place = home.page !== Home.NoPage ? page : home.chat !== "" ? pane : view;
        place.forceActiveFocus();
    }
}
