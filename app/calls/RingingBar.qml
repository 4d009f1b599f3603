import QtQuick
import QtQuick.Layouts
import velmo

// An incoming call.
CallBar {
    id: bar

    required property Calls calls
    // A RingingRow.
    required property var item
    // In a narrow window, the group's name needs the room more than the words on the buttons.
    readonly property bool brief: item.inGroup && width < 500

    objectName: "incoming-call"
    symbol: item.video ? "video" : "phone-incoming"
    Component.onCompleted: ScreenReaders.tell(bar, `${item.line}: ${item.name}. Control Shift A accepts it.`)

    // Enter only answers while nothing else needs it.
    ActionHandler {
        action: ActionHandler.AnswerCall
        whenCovered: true
        onTriggered: bar.calls.answer(bar.item.call)
    }

    Avatar {
        identity: bar.item.caller
        name: bar.item.name
        size: 32
    }
    CallBarText {
        title: bar.item.name
        line: bar.item.line
        tellsNews: false
        Layout.fillWidth: true
    }
    SymbolButton {
        objectName: "call-decline"
        text: "Decline"
        symbol: "phone-off"
        small: true
        brief: bar.brief
        destructive: true
        Accessible.description: bar.item.name
        onClicked: bar.calls.decline(bar.item.call)
    }
    SymbolButton {
        objectName: "call-accept"
        text: "Accept"
        symbol: bar.item.video ? "video" : "phone"
        small: true
        brief: bar.brief
        color: Theme.green
        hoverColor: Qt.lighter(color, 1.08)
        Accessible.description: bar.item.name
        onClicked: bar.calls.answer(bar.item.call)
    }
}
