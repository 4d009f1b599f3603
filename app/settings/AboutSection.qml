import QtQuick
import QtQuick.Layouts
import velmo

// Shows velmo's version, updates and server.
Section {
    id: section

    required property Home home
    readonly property Updates updates: home.updates
    readonly property string server: home.pc.server

    heading: "About"
    footnote: "velmo includes open-source software; its licenses and copyright notices are under Open Source Licenses. "
        + "A self-test checks what velmo needs from this PC and saves a report you can send us."

    SettingRow {
        label: "Version"

        SettingValue {
            text: "velmo " + Qt.application.version
        }
    }
    SectionRow {
        contentItem: Row {
            spacing: section.updates.version === "" ? 8 : 6

            TextButton {
                objectName: "check-updates"
                visible: section.updates.version === ""
                text: "Check for Updates"
                leftPadding: 0
                leftInset: -rightPadding
                onClicked: section.updates.check()
            }
            Icon {
                anchors.verticalCenter: parent.verticalCenter
                visible: section.updates.version !== ""
                name: "circle-arrow-down"
                size: 14
                color: Theme.accent
            }
            Label {
                anchors.verticalCenter: parent.verticalCenter
                visible: section.updates.version !== ""
                text: `velmo ${section.updates.version} is available`
            }
            Label {
                anchors.verticalCenter: parent.verticalCenter
                visible: section.updates.version !== ""
                text: "·"
                color: Theme.textSecondary
                Accessible.ignored: true
            }
            TextButton {
                objectName: "update-download"
                visible: section.updates.version !== ""
                text: "Download"
                leftPadding: 0
                onClicked: section.updates.download()
            }
            Hint {
                objectName: "update-status"
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(implicitWidth, parent.width - x)
                visible: text !== "" && section.updates.version === ""
                text: section.updates.status
                font.pixelSize: Theme.Compact
                Accessible.role: Accessible.AlertMessage
            }
        }
    }
    SettingRow {
        label: "Server"

        SettingValue {
            text: section.server + " · " + ["Offline", "Connecting…", "Connected"][section.home.app.link]
        }
    }
    SettingRow {
        label: "Website"

        TextButton {
            objectName: "website"
            text: section.home.pc.website.replace(/^https?:\/\//, "")
            rightPadding: 0
            verticalPadding: 3
            onClicked: section.home.pc.openWebsite()
        }
    }
    SectionRow {
        horizontalPadding: 0
        verticalPadding: 0

        contentItem: Clickable {
            id: licenses
            objectName: "open-licenses"
            text: "Open Source Licenses"
            radius: 0
            horizontalPadding: 12
            verticalPadding: 12
            onClicked: section.home.openPage(Home.Licenses)

            contentItem: RowLayout {
                Label {
                    text: licenses.text
                    Layout.fillWidth: true
                }
                Icon {
                    name: "chevron-right"
                    size: 14
                    color: Theme.textFaint
                }
            }
        }
    }
    SectionRow {
        contentItem: Row {
            spacing: 8

            TextButton {
                objectName: "run-selftest"
                text: "Run a Self-Test…"
                leftPadding: 0
                leftInset: -rightPadding
                onClicked: section.home.pc.runSelfTest()
            }
            Hint {
                objectName: "selftest-status"
                anchors.verticalCenter: parent.verticalCenter
                visible: text !== ""
                text: section.home.pc.selfTestHint
                font.pixelSize: Theme.Compact
                Accessible.role: Accessible.AlertMessage
            }
        }
    }
    Component.onCompleted: {
        updates.forgetStatus();
        home.pc.forgetSelfTestHint();
    }
}
