import QtQuick
import velmo

// The people in a call and what they share, with the controls on top.
Rectangle {
    id: screen

    required property Home home
    required property RunningCall call
    required property bool besideChat
    readonly property CallStage stage: call.stage
    readonly property bool enlarged: stage.largePeer !== ""
    // The controls fade after a while without input, so that they don't cover a shared screen.
    readonly property bool canRest: stage.screen !== "" && !besideChat
    readonly property bool inUse: bar.hovered || bar.menuOpen || holdsKeyboard(bar) || holdsKeyboard(pills)
    readonly property bool resting: canRest && !inUse && !activity.running
    readonly property bool waits: stage.screen === "" && call.state.others === 0
        && !(call.state.server && (call.state.inChat || call.state.voiceChannel))

    signal filesWanted()

    function holdsKeyboard(area) {
        let item = Window.activeFocusItem;
        while (item && item !== area)
            item = item.parent;
        return item !== null;
    }
    // Shows the controls for a while after user input.
    function touch() {
        activity.restart();
    }
    // When the focused button disappears, moves the focus to a harmless one.
    function keepFocus() {
        (enlarged ? restorer : whole).forceActiveFocus(Qt.TabFocusReason);
    }
    // Lets the controls fade without waiting.
    function rest() {
        activity.stop();
    }

    objectName: "running-call"
    color: enlarged ? "black" : "#171717"
    clip: true
    Keys.onPressed: event => {
        touch();
        event.accepted = false;
    }
    Component.onCompleted: touch()
    onRestingChanged: {
        fade.stop();
        if (resting)
            fade.start();
        else
            bar.opacity = 1;
    }

    Timer {
        id: activity
        interval: 3000
    }
    HoverHandler {
        onHoveredChanged: screen.touch()
        onPointChanged: screen.touch()
    }
    TapHandler {
        enabled: !screen.enlarged
        gesturePolicy: TapHandler.ReleaseWithinBounds
        onDoubleTapped: screen.stage.expanded = !screen.stage.expanded
    }
    CallPeople {
        id: people
        visible: !screen.waits
        call: screen.call
        ground: screen.color
        anchors.fill: parent
        topRoom: screen.enlarged ? 0 : pills.y + pills.height + 14
        bottomRoom: screen.enlarged ? 0 : 92
    }
    WaitingForOthers {
        visible: screen.waits
        call: screen.call
        room: bar.y - pills.y - pills.height - 20
        anchors.horizontalCenter: parent.horizontalCenter
        // In a low window, the controls mustn't cover the link.
        y: Math.min((parent.height - height) / 2, bar.y - 10 - height)
        width: parent.width - 40
    }
    CallPills {
        id: pills
        visible: !screen.enlarged
        call: screen.call
        statusOpacity: bar.opacity
        y: 12
        anchors.horizontalCenter: parent.horizontalCenter
        width: parent.width - 80
    }
    ScreenButton {
        id: whole
        objectName: "call-whole"
        visible: !screen.enlarged
        anchors.right: parent.right
        anchors.rightMargin: 12
        y: 10
        size: 28
        iconSize: 13
        text: screen.stage.expanded ? "Share the space with the chat" : "The whole call"
        symbol: screen.stage.expanded ? "minimize-2" : "maximize-2"
        onClicked: screen.stage.expanded = !screen.stage.expanded
    }
    DeviceBar {
        id: bar
        visible: !screen.enlarged
        home: screen.home
        call: screen.call
        room: parent.width
        anchors.horizontalCenter: parent.horizontalCenter
        anchors.bottom: parent.bottom
        anchors.bottomMargin: 14
        onFilesWanted: screen.filesWanted()

        NumberAnimation on opacity {
            id: fade
            running: false
            to: 0
            duration: 400
        }
    }
    Row {
        visible: screen.enlarged
        anchors.right: parent.right
        anchors.rightMargin: 12
        y: 10
        spacing: 8

        ScreenButton {
            objectName: "max-mic"
            on: !screen.call.state.mic
            text: screen.call.state.mic ? "Mute" : "Unmute"
            symbol: screen.call.state.mic ? "mic" : "mic-off"
            onClicked: screen.call.setMicrophone(!screen.call.state.mic)

            MissingMark {
                shown: screen.call.state.lacksMicrophone
            }
        }
        ScreenButton {
            id: restorer
            objectName: "max-min"
            text: "Minimize"
            symbol: "minimize-2"
            onClicked: screen.stage.restore()
        }
        ScreenButton {
            objectName: "max-close"
            visible: screen.stage.largeScreen
            text: "Stop watching"
            symbol: "x"
            onClicked: screen.stage.watch(screen.stage.largePeer, false)
        }
    }
}
