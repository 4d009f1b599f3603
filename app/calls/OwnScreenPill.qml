import QtQuick
import velmo

// Shows that the user is sharing their screen, at which quality, and how it reaches the others.
Rectangle {
    id: pill

    required property ScreenShare share
    required property real room

    implicitWidth: column.width + 24
    implicitHeight: column.height + 16
    radius: 12
    color: Qt.rgba(0, 0, 0, 0.55)

    Column {
        id: column
        x: 12
        y: 8
        spacing: 4

        Row {
            spacing: 8

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: "screen-share"
                size: 14
                color: "white"
            }
            PillText {
                anchors.verticalCenter: parent.verticalCenter
                text: "Sharing your screen"
                font.weight: Font.DemiBold
            }
            Clickable {
                id: quality
                objectName: "share-quality"
                anchors.verticalCenter: parent.verticalCenter
                text: pill.share.quality
                enabled: !pill.share.busy
                horizontalPadding: 6
                verticalPadding: 2
                hoverColor: Qt.rgba(1, 1, 1, 0.15)
                onClicked: menu.popup(quality, 0, height + 4)

                contentItem: PillText {
                    text: quality.text
                }
            }
            PillButton {
                objectName: "share-stop"
                anchors.verticalCenter: parent.verticalCenter
                text: "Stop"
                enabled: !pill.share.busy
                Accessible.description: "Your screen"
                onClicked: pill.share.stop()
            }
        }
        Repeater {
            model: pill.share.viewers

            Row {
                id: viewer

                required property var item

                spacing: 6

                PillText {
                    id: name
                    width: Math.min(implicitWidth, 0.3 * pill.room)
                    text: viewer.item.name
                    font.pixelSize: Theme.Small
                    font.weight: Font.DemiBold
                }
                PillText {
                    width: Math.min(implicitWidth, pill.room - name.width - 30)
                    text: viewer.item.status
                    color: [Qt.rgba(1, 1, 1, 0.85), Theme.yellow, Theme.orange,
                        Qt.rgba(1, 1, 1, 0.6)][viewer.item.state]
                    font.pixelSize: Theme.Small
                }
            }
        }
    }
    Menu {
        id: menu

        MenuCaption { text: "Resolution" }
        Repeater {
            model: [1280, 1920, 2560, 3840]

            MenuItem {
                required property int modelData

                objectName: "quality-size-" + modelData
                text: pill.share.sizeLine(modelData)
                symbol: "check"
                hidesSymbol: pill.share.size !== modelData || pill.share.rate === 5
                onTriggered: pill.share.setQuality(modelData, pill.share.rate)
            }
        }
        MenuSeparator {}
        MenuCaption { text: "Frame rate" }
        Repeater {
            model: [5, 15, 30, 60]

            MenuItem {
                required property int modelData

                objectName: "quality-rate-" + modelData
                text: pill.share.rateLine(modelData)
                symbol: "check"
                hidesSymbol: pill.share.rate !== modelData
                onTriggered: pill.share.setQuality(pill.share.size, modelData)
            }
        }
    }
}
