import QtQuick
import velmo

// The bars of the calls that have been answered, and of the last one that ended.
Column {
    id: bars

    // The CallArea.
    required property Item area

    Loader {
        visible: active
        active: Boolean(bars.area.otherCalls?.call)
        width: parent.width
        sourceComponent: RunningCallBar {
            home: bars.area.home.other
            call: bars.area.otherCalls.call
            inView: false
        }
    }
    Loader {
        id: bar
        readonly property bool showsCall: bars.area.calls.call !== null
        readonly property bool showsChannel: !showsCall && bars.area.calls.voiceChannel !== ""
        readonly property bool showsEnd: !showsCall && !showsChannel && bars.area.calls.endText !== ""

        visible: active
        active: showsCall || showsChannel || showsEnd
        width: parent.width
        sourceComponent: showsCall ? runningCall : showsChannel ? voiceChannel : endedCall
    }
    Component {
        id: runningCall

        RunningCallBar {
            home: bars.area.home
            call: bars.area.calls.call
            inView: bars.area.showsCall
        }
    }
    Component {
        id: voiceChannel

        VoiceChannelBar {
            home: bars.area.home
        }
    }
    Component {
        id: endedCall

        EndedCallBar {
            calls: bars.area.calls
        }
    }
}
