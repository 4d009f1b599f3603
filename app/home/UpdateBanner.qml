import QtQuick
import QtQuick.Layouts
import velmo

// Announces a newer velmo until the user closes the banner.
Rectangle {
    id: banner

    required property Updates updates

    implicitHeight: row.implicitHeight + 14
    radius: 8
    color: Qt.alpha(Theme.accent, 0.12)

    RowLayout {
        id: row
        x: 10
        y: 7
        width: parent.width - 20
        spacing: 6

        Icon {
            name: "circle-arrow-down"
            size: 13
            color: Theme.accent
        }
        Label {
            text: "A new velmo is out"
            font.pixelSize: Theme.Small
            Layout.fillWidth: true
        }
        Clickable {
            id: get
            objectName: "update-get"
            text: "Download"
            onClicked: banner.updates.download()

            contentItem: Label {
                text: get.text
                color: Theme.accent
                font.pixelSize: Theme.Small
                font.weight: Font.DemiBold
            }
        }
        IconButton {
            objectName: "update-close"
            text: "Not now"
            symbol: "x"
            size: 18
            onClicked: banner.updates.dismiss()
        }
    }
}
