import QtQuick
import QtQuick.Layouts
import velmo

// Shows for a few seconds why a call has ended.
CallBar {
    id: bar

    required property Calls calls

    objectName: "call-ended"
    symbol: "phone-off"
    accent: Theme.textFaint

    CallBarText {
        title: bar.calls.endTitle
        line: bar.calls.endText
        Layout.fillWidth: true
    }
    Button {
        objectName: "call-close"
        text: "Close"
        small: true
        onClicked: bar.calls.closeEnd()
    }
}
