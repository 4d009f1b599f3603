import QtQuick
import QtQuick.Layouts
import velmo

// Shows the results of the self-test, while it runs and afterwards.
Window {
    id: window

    required property SelfTest test

    title: "velmo Self-Test"
    width: 760
    height: 560
    minimumWidth: 520
    minimumHeight: 380
    visible: true
    color: Theme.page
    onClosing: test.close()

    ColumnLayout {
        anchors.fill: parent
        anchors.margins: 20
        spacing: 12
        Keys.onEscapePressed: window.test.close()

        RowLayout {
            spacing: 12

            Logo {
                size: 40
            }
            ColumnLayout {
                spacing: 2

                Label {
                    text: "Self-Test"
                    font.pixelSize: Theme.Title
                    font.weight: Font.Bold
                    Accessible.role: Accessible.Heading
                }
                Hint {
                    text: "What velmo needs from this PC: its system, storage, sound, camera and screen, and the way to the "
                        + "server. Your account isn't used, and no microphone, camera or speaker is turned on."
                    font.pixelSize: Theme.Compact
                    Layout.fillWidth: true
                }
            }
        }
        Row {
            id: status

            readonly property color tone: !window.test.done ? Theme.textSecondary
                : window.test.failed ? Theme.red : Theme.green

            spacing: 6

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: !window.test.done ? "loader" : window.test.failed ? "circle-alert" : "circle-check"
                size: 14
                color: status.tone
            }
            Label {
                objectName: "selftest-status"
                text: window.test.status
                color: window.test.done ? Contrast.readable(status.tone, Theme.page) : Theme.textSecondary
                font.weight: Font.Medium
                Accessible.role: window.test.done ? Accessible.AlertMessage : Accessible.StaticText
            }
        }
        ReportBox {
            objectName: "selftest-report"
            lines: window.test.report
            done: window.test.done
            Layout.fillWidth: true
            Layout.fillHeight: true
        }
        RowLayout {
            spacing: 10

            Button {
                objectName: "selftest-copy"
                text: window.test.copied ? "Copied" : "Copy"
                enabled: window.test.done
                onClicked: window.test.copy()
            }
            Button {
                objectName: "selftest-file"
                text: "Show File"
                enabled: window.test.saved
                onClicked: window.test.showFile()
            }
            Label {
                objectName: "selftest-saved"
                text: window.test.savingNote
                color: Theme.textSecondary
                font.pixelSize: Theme.Small
                Accessible.role: Accessible.StaticText
                Layout.fillWidth: true
            }
            Button {
                objectName: "selftest-close"
                text: "Close"
                primary: true
                focus: true
                onClicked: window.test.close()
            }
        }
    }
}
