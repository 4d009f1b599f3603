import QtQuick
import velmo

// The lock screen: six dots, a line for messages, and the keys for the PIN.
Rectangle {
    id: view

    required property LockScreen screen

    // Shrinks everything in a low window.
    readonly property real unit: Math.min(1, (height - 20) / 530)

    objectName: "lock"
    color: Theme.page
    focus: true
    Keys.onPressed: event => {
        event.accepted = true;
        if (event.key === Qt.Key_Return || event.key === Qt.Key_Enter)
            screen.submit();
        else if (event.key === Qt.Key_Backspace || event.key === Qt.Key_Delete)
            screen.deleteDigit();
        else if (event.text !== "")
            screen.type(event.text, event.nativeScanCode);
        else
            event.accepted = false;
    }
    Keys.onTabPressed: nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason)

    Binding {
        target: view.screen
        property: "watched"
        value: view.Window.active
    }
    Column {
        anchors.centerIn: parent
        spacing: 18 * view.unit

        Logo {
            anchors.horizontalCenter: parent.horizontalCenter
            width: 64 * view.unit
            height: width
        }
        Label {
            anchors.horizontalCenter: parent.horizontalCenter
            text: "Enter PIN"
            font.pixelSize: 22
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
        }
        Row {
            anchors.horizontalCenter: parent.horizontalCenter
            spacing: 16
            Accessible.role: Accessible.StaticText
            Accessible.name: view.screen.digits + " of 6 digits"

            Repeater {
                model: 6
                Rectangle {
                    required property int index
                    readonly property bool typed: index < view.screen.digits

                    width: 14
                    height: 14
                    radius: 7
                    color: typed ? Theme.text : "transparent"
                    border.width: typed ? 0 : 1.5
                    border.color: Qt.alpha(Theme.text, 0.5)
                }
            }
        }
        Label {
            objectName: "lock-status"
            anchors.horizontalCenter: parent.horizontalCenter
            width: view.width - 40
            height: 18
            text: view.screen.status
            horizontalAlignment: Text.AlignHCenter
            color: Theme.textSecondary
            font.pixelSize: Theme.Compact
            Accessible.role: Accessible.AlertMessage
        }
        Grid {
            anchors.horizontalCenter: parent.horizontalCenter
            columns: 3
            columnSpacing: 22 * view.unit
            rowSpacing: 14 * view.unit
            opacity: view.screen.ready ? 1 : 0.4

            Repeater {
                model: 9
                PinKey {
                    required property int index

                    objectName: "pin-" + text
                    text: index + 1
                    size: 72 * view.unit
                    onClicked: view.screen.type(text)
                }
            }
            Item {
                width: 72 * view.unit
                height: width

                PinKey {
                    objectName: "pin-quick"
                    visible: view.screen.hasFingerprint
                    text: "Unlock with Fingerprint"
                    tip: text
                    symbol: "fingerprint"
                    size: parent.width
                    onClicked: view.screen.askForFingerprint()
                }
            }
            PinKey {
                objectName: "pin-0"
                text: "0"
                size: 72 * view.unit
                onClicked: view.screen.type(text)
            }
            PinKey {
                objectName: "pin-back"
                text: "Delete"
                symbol: "delete"
                size: 72 * view.unit
                onClicked: view.screen.deleteDigit()
            }
        }
    }
}
