import QtQuick
import velmo

// A message, or a line about an event in the chat, with the day above it. Parts that few messages need are only created
// for those.
Item {
    id: message

    required property var item
    required property ChatView view
    required property MessageList list
    // Whether the message's menu is open.
    required property bool hasMenu

    readonly property bool selecting: view.selection.active
    readonly property bool hovered: list.hovered === message
    // The Tab key only reaches the buttons of the current message.
    readonly property bool current: list.current === message
    readonly property int buttonFocus: current ? Qt.TabFocus : Qt.NoFocus
    readonly property bool showsReaders: view.unfolded.includes("faces-" + item.id)
    readonly property bool marked: hasMenu || item.id === view.sought || item.id === view.find.current

    // The top of the message itself, below the day.
    readonly property real messageTop: day.height
    readonly property real contentTop: messageTop + (item.startsGroup ? 8 : 2)
    readonly property real contentLeft: selecting ? 48 : narrow ? 8 : 16
    // Next to an open panel, there is no room for the time beside the text, so it goes below.
    readonly property bool narrow: width < 400

    objectName: "msg-" + item.id
    // Leaves room for the faces of readers, which appear later.
    readonly property real leastHeight: item.readers ? 38 : item.startsGroup ? 35 : 0
    readonly property real lineOfState: item.readers ? 20 : state.height

    implicitHeight: item.isEvent ? day.height + 26 : contentTop + 3 + (narrow ? content.height + lineOfState : Math.max(content.height, leastHeight))
    Accessible.role: Accessible.ListItem
    Accessible.name: item.spoken

    Rectangle {
        visible: message.marked || (message.hovered && !message.item.isEvent)
        anchors.fill: parent
        anchors.topMargin: message.messageTop
        color: message.marked ? Qt.alpha(Theme.orange, 0.18) : Theme.fillFaint
    }
    Loader {
        id: day
        active: message.item.day !== ""
        width: parent.width
        height: active ? 40 : 0
        sourceComponent: DayPill {
            text: message.item.day
        }
    }
    Loader {
        active: message.item.isEvent
        y: day.height
        width: parent.width
        height: 26
        sourceComponent: Item {
            Icon {
                x: eventLine.x - 16
                anchors.verticalCenter: parent.verticalCenter
                name: message.item.eventSymbol
                size: 11
                color: Theme.textSecondary
            }
            Hint {
                id: eventLine
                x: (parent.width - width + 16) / 2
                width: Math.min(implicitWidth, parent.width - 48)
                anchors.verticalCenter: parent.verticalCenter
                text: message.item.eventText
                wrap: false
            }
        }
    }
    Avatar {
        visible: message.item.startsGroup
        x: message.contentLeft
        y: message.contentTop + 1
        size: 34
        identity: message.item.author
        name: message.item.authorName
    }
    Column {
        id: content
        visible: !message.item.isEvent
        x: message.contentLeft + 44
        y: message.contentTop
        width: message.width - x - (message.narrow ? 10 : 110)
        spacing: 4

        Label {
            visible: message.item.startsGroup
            width: parent.width
            text: message.item.authorName
            color: Contrast.readable(message.item.authorColor, Theme.sidebar) // also while the row is hovered
            font.weight: Font.DemiBold
        }
        Loader {
            // Hidden while empty, because an empty loader keeps its previous height.
            visible: active
            active: message.item.forwardedFrom !== "" || message.item.quoted !== ""
            sourceComponent: MessageOrigin {
                row: message
                width: content.width
            }
        }
        MessageContent {
            row: message
            width: parent.width
        }
        Loader {
            visible: active
            active: message.item.reactions.length > 0 || message.item.failed || message.showsReaders
            sourceComponent: MessageFollowUp {
                row: message
                width: content.width
            }
        }
    }
    MessageState {
        id: state
        visible: !message.item.isEvent
        anchors.right: parent.right
        anchors.rightMargin: message.narrow ? 10 : 16
        // Level with the author's name, or with the text if there is no name.
        y: message.contentTop + (message.narrow ? content.height + (message.lineOfState - height) / 2 : message.item.startsGroup ? 1 : 3)
        item: message.item
        tip: message.item.failed ? message.view.failureText(message.item.error) : message.item.edited
    }
    Loader {
        active: !message.selecting && (message.item.readers?.faces.length ?? 0) > 0
        anchors.right: message.narrow ? state.left : state.right
        anchors.rightMargin: message.narrow ? 4 : 0
        y: message.narrow ? state.y + (state.height - height) / 2 : state.y + state.height + 2
        sourceComponent: ReaderFaces {
            row: message
        }
    }
    Loader {
        active: message.selecting
        anchors.fill: parent
        anchors.topMargin: message.messageTop
        sourceComponent: SelectionMark {
            row: message
        }
    }
    FocusRing {
        visible: message.current && message.list.visualFocus && message.list.activeFocus
        anchors.fill: parent
        anchors.topMargin: message.messageTop
        radius: 4
    }
}
