import QtQuick
import QtQuick.Layouts
import velmo

// Asks on the first run who the user is.
Rectangle {
    id: view

    required property Onboarding onboarding

    color: Theme.page

    ColumnLayout {
        anchors.centerIn: parent
        width: Math.min(parent.width, 420) - 64
        spacing: 28

        ColumnLayout {
            spacing: 14

            Logo {
                size: 96
                Layout.alignment: Qt.AlignHCenter
            }
            Label {
                text: "velmo"
                font.pixelSize: 34
                font.weight: Font.Bold
                Accessible.role: Accessible.Heading
                Layout.alignment: Qt.AlignHCenter
            }
            Hint {
                text: "Chat and call directly with the people you add."
                font.pixelSize: Theme.Body
                horizontalAlignment: Text.AlignHCenter
                Layout.fillWidth: true
            }
        }
        ColumnLayout {
            spacing: 12

            Label {
                text: "Your name"
                font.weight: Font.DemiBold
            }
            TextField {
                id: name
                objectName: "name"
                placeholderText: "Name shown to your contacts"
                focus: true
                onAccepted: view.onboarding.submit(text)
                Component.onCompleted: forceActiveFocus()
                Layout.fillWidth: true
            }
            RowLayout {
                spacing: 8

                Icon {
                    name: "key-round"
                    size: 14
                    color: Theme.textSecondary
                    Layout.alignment: Qt.AlignTop
                }
                Hint {
                    text: "No phone number or email. Your account lives only on this computer: if you lose or reset it, "
                        + "your chats are gone. There's no backup."
                    Layout.fillWidth: true
                }
            }
        }
        Button {
            objectName: "continue"
            text: "Continue"
            primary: true
            enabled: !Texts.isBlank(name.displayText) && !view.onboarding.busy
            onClicked: view.onboarding.submit(name.text)
            Layout.fillWidth: true
        }
        Hint {
            objectName: "error"
            visible: text !== ""
            text: view.onboarding.failure
            color: Theme.redText
            Layout.fillWidth: true
        }
    }
}
