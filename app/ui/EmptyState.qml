import QtQuick
import velmo

// Fills an empty place with a symbol, a title, a hint and optionally a button.
Column {
    id: state

    required property string symbol
    required property string title
    property string hint
    property real iconSize: 40
    property int titleSize: Theme.Title
    property int hintSize: Theme.Body

    spacing: 8

    Icon {
        anchors.horizontalCenter: parent.horizontalCenter
        name: state.symbol
        size: state.iconSize
        color: Theme.textFaint
    }
    Label {
        width: parent.width
        text: state.title
        font.pixelSize: state.titleSize
        font.weight: Font.DemiBold
        horizontalAlignment: Text.AlignHCenter
    }
    Hint {
        width: parent.width
        visible: text !== ""
        text: state.hint
        font.pixelSize: state.hintSize
        horizontalAlignment: Text.AlignHCenter
    }
}
