import QtQuick
import velmo

// What stands over the chat or a page: the bars of calls, and the screen of the call when it is shown.
Column {
    id: area

    required property Home home
    // The height that this and what lies under it share.
    required property real room
    readonly property Calls calls: home.calls
    // Those of the other account, which isn't on show: what is live can be seen and muted.
    readonly property Calls otherCalls: home.other?.calls ?? null
    readonly property bool showsCall: calls.call !== null && calls.shown && home.page === Home.NoPage
        && (!calls.call.state.inChat || calls.call.state.chat === home.chat)
    // Nothing is left for the chat.
    readonly property bool fillsRoom: showsCall && calls.call.stage.expanded
    readonly property real screenRoom: room - bars.height

    // What had the keyboard here is gone, and with it the call.
    signal vacated()

    function hasFocus() {
        return watch.isHere();
    }
    // For the call, and none of its buttons.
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

        // Each call has a bar of its own: a press that was meant for one can't reach another.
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
            visible: active
            active: Boolean(area.otherCalls?.call)
            width: parent.width
            sourceComponent: RunningCallBar {
                home: area.home.other
                call: area.otherCalls.call
                inView: false
            }
        }
        Loader {
            id: bar
            readonly property bool showsCall: area.calls.call !== null
            readonly property bool showsChannel: !showsCall && area.calls.voiceChannel !== ""
            readonly property bool showsEnd: !showsCall && !showsChannel && area.calls.endText !== ""

            visible: active
            active: showsCall || showsChannel || showsEnd
            width: parent.width
            sourceComponent: showsCall ? runningCall : showsChannel ? voiceChannel : endedCall
        }
    }
    // It has many files, which are read when there is a call, not at the start.
    Loader {
        id: screen
        readonly property RunningCall call: area.showsCall ? area.calls.call : null

        visible: call !== null
        width: parent.width
        // In a small window the chat keeps its last lines.
        height: area.fillsRoom ? area.screenRoom : Math.min(400, area.screenRoom - 160)
        onCallChanged: call ? setSource("CallWithChat.qml", { home: area.home, call: call }) : setSource("")
    }
    Connections {
        target: screen.item
        // Who works with the mouse goes on in the chat.
        function onLeftByPointer() { area.vacated(); }
    }
    Component {
        id: runningCall
        RunningCallBar {
            home: area.home
            call: area.calls.call
            inView: area.showsCall
        }
    }
    Component {
        id: voiceChannel
        VoiceChannelBar {
            home: area.home
        }
    }
    Component {
        id: endedCall
        EndedCallBar {
            calls: area.calls
        }
    }
}
