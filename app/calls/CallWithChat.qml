import QtQuick
import velmo

// The call's screen. Direct calls can show their own chat next to it, and accept dropped files.
FocusScope {
    id: place

    required property Home home
    required property RunningCall call
    readonly property bool hasChat: !call.state.server
    readonly property bool showsChat: hasChat && call.chat.open
    // Too narrow to show both the call and its chat.
    readonly property bool narrow: width < 680

    function takeFocus() {
        (screen.visible ? screen : chat).forceActiveFocus();
    }
    // Moves the focus when the focused button has disappeared.
    function keepFocus() {
        if (screen.visible)
            screen.keepFocus();
        else
            chat.forceActiveFocus();
    }

    signal leftByPointer()

    objectName: "call-with-chat"

    CallScreen {
        id: screen
        home: place.home
        call: place.call
        visible: !place.narrow || !place.showsChat
        besideChat: place.showsChat
        width: parent.width - (chat.active && !place.narrow ? chat.width + 1 : 0)
        height: parent.height
    }
    Rectangle {
        visible: chat.active && !place.narrow
        anchors.right: chat.left
        width: 1
        height: parent.height
        color: "#303030"
    }
    Loader {
        id: chat
        active: place.showsChat
        anchors.right: parent.right
        width: !active ? 0 : place.narrow ? parent.width : 340
        height: parent.height
        sourceComponent: CallChatPanel {
            call: place.call
            onFilesWanted: files.open()
            onLeftByPointer: place.leftByPointer()
        }
    }
    // Shows notices while the call's screen, which has its own, is hidden.
    CallNotice {
        visible: !screen.visible && place.call.notice !== ""
        anchors.horizontalCenter: parent.horizontalCenter
        y: 54
        call: place.call
        room: parent.width - 40
        color: "#404040"
    }
    FilePicker {
        id: files
        inWindow: place.home.scripted
        acceptLabel: "Send"
        onPicked: files => place.call.chat.sendFiles(files)
    }
    // Chooses where to save a file from the call's chat.
    FilePicker {
        id: folder
        inWindow: place.home.scripted
        kind: DesktopFileDialog.Folder
        acceptLabel: "Save"
        onPicked: folders => place.call.chat.saveInto(folders[0])
    }
    Connections {
        target: place.call.chat
        function onFolderWanted() { folder.open(); }
    }
    Connections {
        target: screen
        function onFilesWanted() { files.open(); }
    }
    FileDropArea {
        enabled: place.hasChat
        anchors.fill: parent
        onFilesDropped: files => place.call.chat.sendFiles(files)
    }
}
