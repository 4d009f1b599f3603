import QtQuick
import velmo

// Chooses the program whose sound is shared.
Menu {
    id: menu

    required property RunningCall call
    readonly property bool shares: call.state.sound
    readonly property SoundShare sound: call.soundShare

    MenuItem {
        objectName: "sound-stop-sharing"
        visible: menu.shares
        text: "Stop Sharing Sound"
        onTriggered: menu.sound.stop()
    }
    MenuCaption {
        visible: !menu.shares
        text: "Share the sound of"
    }
    MenuCaption {
        visible: !menu.shares && programs.count === 0
        text: "Play something first (Spotify, a video…)"
    }
    Repeater {
        id: programs
        model: menu.sound.programs

        MenuItem {
            required property var item

            objectName: "sound-app-" + item.process
            visible: !menu.shares
            text: item.name
            symbol: "music"
            image: item.hasIcon ? item.icon : undefined
            onTriggered: menu.sound.share(item.process)
        }
    }
    MenuSeparator { visible: !menu.shares }
    MenuItem {
        objectName: "sound-all"
        visible: !menu.shares
        text: menu.call.state.sharesWindow ? "The Shared Window's App" : "This PC's Sound"
        symbol: "monitor"
        onTriggered: menu.sound.shareAll()
    }
}
