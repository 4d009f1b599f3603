import QtQuick
import QtQuick.Layouts
import velmo

Item {
    id: footer

    required property Home home

    implicitHeight: row.implicitHeight + 12

    Divider {
        width: parent.width
    }
    RowLayout {
        id: row
        x: 8
        y: 6
        width: parent.width - 16
        spacing: 8

        Clickable {
            id: settings
            objectName: "settings"
            text: "Settings"
            tip: text
            horizontalPadding: 6
            verticalPadding: 4
            onClicked: footer.home.togglePage(Home.Settings)

            contentItem: Row {
                spacing: 6

                Icon {
                    anchors.verticalCenter: parent.verticalCenter
                    name: "settings"
                    size: 15
                    color: Theme.textSecondary
                }
                Label {
                    anchors.verticalCenter: parent.verticalCenter
                    text: settings.text
                    color: Theme.textSecondary
                }
            }
        }
        Label {
            text: "velmo " + Qt.application.version
            color: Theme.textSecondary
            font.pixelSize: Theme.Tiny
            horizontalAlignment: Text.AlignRight
            Layout.fillWidth: true
        }
        IconButton {
            objectName: "new-contact"
            text: "Add Contact"
            symbol: "user-plus"
            onClicked: footer.home.togglePage(Home.AddContact)
        }
    }
}
