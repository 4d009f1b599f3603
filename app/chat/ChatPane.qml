import QtQuick
import velmo

// The open chat. It is kept while a page covers it.
FocusScope {
    id: pane

    required property Home home

    readonly property ChatView view: ChatView {
        home: pane.home
        list: messages.list
    }

    readonly property GroupSync sync: GroupSync {
        group: pane.view.group
    }
    readonly property ChatCalls calls: ChatCalls {
        view: pane.view
    }
    readonly property bool selecting: view.selection.active
    // Whether the box for sending files covers the chat.
    readonly property bool packing: view.attachments.box !== null
    readonly property bool covered: packing || view.stickers.card !== null || view.pollForm !== null
    // Search is unavailable while its field would be covered, because the keyboard focus would go to a hidden field.
    readonly property bool canFind: !covered && home.switcher === null && !home.cropper.shown

    // Focuses the composer unless something covers it. In a group that the user has left, focuses the messages instead.
    function goOnWriting() {
        if (view.group.left)
            messages.list.forceActiveFocus();
        else if (!selecting && !covered && !stickers.shown)
            composer.takeFocus();
    }
    function findNext(older) {
        view.find.open();
        view.find.step(older);
    }

    objectName: "chat"
    onSelectingChanged: selecting ? messages.list.forceActiveFocus() : composer.takeFocus()
    Keys.onEscapePressed: event => event.accepted = view.escape()

    ActionHandler {
        action: ActionHandler.FindInChat
        enabled: pane.canFind
        onTriggered: pane.view.find.open()
    }
    ActionHandler {
        action: ActionHandler.FindOlder
        enabled: pane.canFind
        onTriggered: pane.findNext(1)
    }
    ActionHandler {
        action: ActionHandler.FindNewer
        enabled: pane.canFind
        onTriggered: pane.findNext(-1)
    }
    ActionHandler {
        action: ActionHandler.ToggleNotes
        onTriggered: pane.home.notes.toggle()
    }
    // The bar that tells how a call has ended closes by itself, and everything below it moves.
    Binding {
        target: pane.home.calls
        property: "endStays"
        value: overHeader.hovered || overBanners.hovered
    }
    ChatHeader {
        id: header
        home: pane.home
        view: pane.view
        calls: pane.calls
        width: parent.width

        HoverHandler { id: overHeader }
    }
    Column {
        id: banners
        y: header.height
        width: parent.width

        HoverHandler { id: overBanners }
        Loader {
            active: pane.calls.callLine !== ""
            visible: active
            width: parent.width
            sourceComponent: JoinBanner {
                name: "join-group-call"
                title: "Call in progress"
                line: pane.calls.callLine
                symbol: "users"
                onJoined: pane.home.calls.join(pane.home.chat)
            }
        }
        Loader {
            active: pane.calls.channelLine !== ""
            visible: active
            width: parent.width
            sourceComponent: JoinBanner {
                name: "voice-join"
                title: "Voice channel"
                line: pane.calls.channelLine
                symbol: "radio"
                full: pane.calls.channelFull
                onJoined: pane.home.calls.joinVoiceChannel(pane.home.chat)
            }
        }
    }
    TodoBar {
        id: todoBar
        home: pane.home
        y: banners.y + banners.height
        width: parent.width
    }
    ViewLoader {
        id: findBar
        shown: pane.view.find.active
        y: todoBar.y + todoBar.height
        width: parent.width
        onShownChanged: load("FindBar.qml", { view: pane.view })
    }
    Loader {
        id: progress
        active: pane.sync.line !== ""
        y: findBar.y + (findBar.visible ? findBar.height : 0)
        width: parent.width
        height: active ? 30 : 0
        sourceComponent: GroupSyncLine {
            sync: pane.sync
        }
    }
    Row {
        id: lifetime
        visible: pane.view.lifetime !== ""
        anchors.horizontalCenter: parent.horizontalCenter
        y: progress.y + progress.height
        height: visible ? 28 : 0
        spacing: 5

        Icon {
            anchors.verticalCenter: parent.verticalCenter
            name: "timer"
            size: 12
            color: Theme.textSecondary
        }
        Hint {
            anchors.verticalCenter: parent.verticalCenter
            text: "Messages disappear after " + pane.view.lifetime
        }
    }
    MessagesView {
        id: messages
        view: pane.view
        enabled: !pane.covered
        anchors.fill: parent
        anchors.topMargin: lifetime.y + lifetime.height
        anchors.bottomMargin: pane.selecting ? selectionBar.height : composer.height
    }
    ComposerBar {
        id: composer
        view: pane.view
        enabled: !pane.covered
        focus: true
        visible: !pane.selecting
        anchors.bottom: parent.bottom
        width: parent.width
    }
    Loader {
        id: poll
        readonly property PollForm form: pane.view.pollForm

        anchors.fill: parent
        focus: form !== null
        onFormChanged: form ? setSource("PollComposer.qml", { form: form }) : setSource("")
        Connections {
            target: poll.item
            function onCancelled() { pane.view.closePollForm(); }
        }
    }
    Loader {
        id: sendBox
        readonly property SendBox box: pane.view.attachments.box

        anchors.fill: parent
        focus: box !== null
        onBoxChanged: box ? setSource("SendBoxCard.qml", { box: box, inWindow: pane.home.scripted, secret: pane.view.secret, paster: pane.view.attachments }) : setSource("")
        onLoaded: item.forceActiveFocus()
        Connections {
            target: sendBox.item
            function onFilesPicked(files) { pane.view.attachments.add(files); }
        }
    }
    ViewLoader {
        id: stickers
        shown: pane.view.stickers.panelOpen
        focus: shown
        x: Math.max(8, parent.width - width - 56)
        y: Math.max(8, composer.y - height - 4)
        width: Math.min(392, parent.width - 16)
        height: Math.min(440, composer.y - 12)
        onShownChanged: load("StickerPicker.qml", { collection: pane.home.stickers, inWindow: pane.home.scripted })
        onLoaded: item.takeFocus()
        Connections {
            target: stickers.item
            function onChosen(tile) { pane.view.stickers.send(tile.set, tile.sha); }
            function onManageWanted() {
                pane.view.stickers.close();
                pane.home.openPage(Home.Stickers);
            }
        }
    }
    Loader {
        id: stickerSet
        readonly property SetCard card: pane.view.stickers.card

        anchors.fill: parent
        focus: card !== null
        onCardChanged: card ? setSource("SetCardView.qml", { card: card }) : setSource("")
        Connections {
            target: stickerSet.item
            function onChosen(tile) { pane.view.stickers.send(tile.set, tile.sha); }
            function onClosed() { pane.view.stickers.close(); }
        }
    }
    Rectangle {
        visible: drop.containsDrag
        anchors.fill: parent
        color: Qt.alpha(Theme.accent, 0.08)
    }
    FileDropArea {
        id: drop
        enabled: !pane.view.group.left && pane.view.chat !== ""
        anchors.fill: parent
        onFilesDropped: files => pane.view.attachments.add(files)
    }
    FileDialogs {
        actions: pane.view.files
        inWindow: pane.home.scripted
    }
    ViewLoader {
        id: selectionBar
        shown: pane.selecting
        anchors.bottom: parent.bottom
        width: parent.width
        onShownChanged: load("SelectionBar.qml", { selection: pane.view.selection })
    }
}
