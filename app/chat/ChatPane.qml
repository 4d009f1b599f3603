import QtQuick
import velmo

// The open chat. It stays while a page covers it.
FocusScope {
    id: pane

    required property Home home

    readonly property ChatView view: ChatView {
        home: pane.home
        list: messages.list
        watched: pane.Window.active
    }

    readonly property bool selecting: view.selection.active

    objectName: "chat"
    Keys.onEscapePressed: event => event.accepted = view.escape()

    ChatHeader {
        id: header
        view: pane.view
        width: parent.width
    }
    FindBar {
        id: findBar
        view: pane.view
        visible: pane.view.find.active
        y: header.height
        width: parent.width
    }
    MessagesView {
        id: messages
        view: pane.view
        anchors.fill: parent
        anchors.topMargin: header.height + (findBar.visible ? findBar.height : 0)
        anchors.bottomMargin: pane.selecting ? selectionBar.height : composer.height
    }
    ComposerBar {
        id: composer
        view: pane.view
        focus: true
        visible: !pane.selecting
        anchors.bottom: parent.bottom
        width: parent.width
    }
    SelectionBar {
        id: selectionBar
        selection: pane.view.selection
        visible: pane.selecting
        anchors.bottom: parent.bottom
        width: parent.width
    }
}
