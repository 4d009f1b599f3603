import QtQuick
import velmo

// The area above the chat or a page: the bars of all calls, and the call's screen when it is shown.
Column {
    id: area

    required property Home home
    // The total height of this area and the content below it.
    required property real room
    readonly property Calls calls: home.calls
    // The calls of the other account, which isn't shown. They are listed here so that a live microphone can be seen and
    // muted.
    readonly property Calls otherCalls: home.other?.calls ?? null
    readonly property bool showsCall: calls.call !== null && calls.shown && home.page === Home.NoPage
        && (!calls.call.state.inChat || calls.call.state.chat === home.chat)
    // The call takes all the space, and the chat is hidden.
    readonly property bool fillsRoom: showsCall && calls.call.stage.expanded
    readonly property real screenRoom: room - bars.height

    // The item with the keyboard focus has disappeared together with the call.
    signal vacated()

    function hasFocus() {
        return watch.isHere();
    }
    // Focuses the call itself, not one of its buttons.
    function takeFocus() {
        screen.item?.takeFocus();
    }

    FocusWatch {
        id: watch
        area: area
        onLost: area.showsCall ? screen.item?.keepFocus() : area.vacated()
    }

    Column {
        id: bars
        width: parent.width

        // Each call has its own bar, so that a click meant for one call can't hit another.
        Repeater {
            model: area.calls.ringing

            RingingBar {
                width: bars.width
                calls: area.calls
            }
        }
        Repeater {
            model: area.otherCalls?.ringing ?? null

            RingingBar {
                width: bars.width
                calls: area.otherCalls
            }
        }
        Loader {
            readonly property bool wanted: Boolean(area.otherCalls?.call) || area.calls.call !== null || area.calls.voiceChannel !== "" || area.calls.endText !== ""

            visible: wanted
            width: parent.width
            onWantedChanged: {
                if (wanted && !item)
                    setSource("CallBars.qml", { area: area });
            }
        }
    }
    // Loaded only when there is a call, because the screen consists of many files that would slow down the start.
    Loader {
        id: screen
        readonly property RunningCall call: area.showsCall ? area.calls.call : null

        visible: call !== null
        width: parent.width
        // In a small window, the last lines of the chat stay visible.
        height: area.fillsRoom ? area.screenRoom : Math.min(400, area.screenRoom - 160)
        onCallChanged: call ? setSource("CallWithChat.qml", { home: area.home, call: call }) : setSource("")
    }
    Connections {
        target: screen.item
        // After leaving the call by mouse, the user continues in the chat.
        function onLeftByPointer() { area.vacated(); }
    }
}
