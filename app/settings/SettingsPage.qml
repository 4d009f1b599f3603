import QtQuick
import QtQuick.Layouts
import velmo

Page {
    id: page
    objectName: "settings-page"

    required property Home home
    readonly property AppModel app: home.app

    title: "Settings"
    buttons: TextButton {
        objectName: "settings-done"
        text: "Done"
        onClicked: {
            account.saveName(name.text);
            page.home.closePage();
        }
    }

    Section {
        heading: "Profile"

        SectionRow {
            contentItem: RowLayout {
                spacing: 14

                Avatar {
                    identity: page.app.account
                    name: page.app.myName
                    size: 64
                }
                ColumnLayout {
                    spacing: 4

                    Hint { text: "Your name" }
                    TextField {
                        id: name
                        objectName: "own-name"
                        placeholderText: "Your name"
                        onAccepted: account.saveName(text)
                        Component.onCompleted: text = page.app.myName
                        Layout.fillWidth: true
                    }
                    Hint {
                        text: "Press Return to save. Your contacts see it."
                        Layout.fillWidth: true
                    }
                }
            }
        }
    }
    Section {
        heading: "Contacts"
        footnote: "Safety numbers are in each contact's Info (click the name over their chat)."

        SectionRow {
            contentItem: Row {
                TextButton {
                    objectName: "manage-contacts"
                    text: "Manage Contacts…"
                    onClicked: {
                        account.saveName(name.text);
                        page.home.openPage(Home.Contacts);
                    }
                }
            }
        }
        SectionRow {
            contentItem: Row {
                TextButton {
                    objectName: "rotate-link"
                    text: "Make a New Contact Link"
                    onClicked: account.makeNewLink()
                }
            }
        }
    }
    Hint {
        id: notice
        objectName: "settings-notice"
        x: 10
        width: parent.width - 20
        visible: text !== ""
        text: account.notice
        font.pixelSize: Theme.Compact
        Accessible.role: Accessible.AlertMessage
    }

    readonly property OwnAccount account: OwnAccount {
        id: account
        app: page.app
        onNoticeChanged: Qt.callLater(page.show, notice)
    }
}
