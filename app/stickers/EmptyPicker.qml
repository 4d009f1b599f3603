import QtQuick
import velmo

// Shown in the sticker panel when there are no stickers or GIFs. Clicking anywhere on it does the same as its button.
Item {
    id: block

    property alias symbol: state.symbol
    property alias title: state.title
    property alias hint: state.hint
    required property string buttonText
    required property string buttonName

    signal chosen()

    function takeFocus(reason) {
        button.forceActiveFocus(reason);
    }

    enabled: visible // otherwise the hidden button would keep the keyboard focus
    anchors.fill: parent
    anchors.topMargin: 40

    MouseArea {
        anchors.fill: parent
        onClicked: block.chosen()
    }
    EmptyState {
        id: state
        anchors.centerIn: parent
        width: parent.width - 56
        symbol: ""
        title: ""
        iconSize: 34
        titleSize: 14
        hintSize: Theme.Compact

        Item {
            width: parent.width
            height: button.height + 4

            Button {
                id: button
                objectName: block.buttonName
                anchors.horizontalCenter: parent.horizontalCenter
                y: 4
                text: block.buttonText
                onClicked: block.chosen()
            }
        }
    }
}
