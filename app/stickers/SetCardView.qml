import QtQuick
import velmo

// Shows a whole sticker set over the chat in which the user came across it.
StickerOverlay {
    id: overlay

    required property SetCard card

    readonly property bool here: card.state === SetCard.Here

    signal chosen(var tile)
    signal closed()

    function takeFocus() {
        if (here)
            grid.takeFocus(focusReason());
        else
            closeButton.forceActiveFocus(focusReason());
    }

    objectName: "set-card-dim"
    onHereChanged: Qt.callLater(takeFocus)
    Component.onCompleted: takeFocus()

    Rectangle {
        anchors.fill: parent
        color: Qt.rgba(0, 0, 0, 0.22)

        MouseArea {
            anchors.fill: parent
            acceptedButtons: Qt.AllButtons
            onPressed: overlay.closed()
            // Keeps the chat below from scrolling.
            onWheel: {}
        }
    }
    FloatingFace {
        objectName: "set-card"
        anchors.centerIn: parent
        width: Math.min(440, parent.width - 20)
        height: Math.min(500, parent.height - 20)
        radius: 16
        color: Theme.page

        MouseArea {
            anchors.fill: parent
            acceptedButtons: Qt.AllButtons
        }
        Column {
            id: titles
            x: 14
            y: 10
            width: closeButton.x - x - 8

            Label {
                objectName: "card-title"
                width: parent.width
                text: overlay.card.title
                font.pixelSize: Theme.Subtitle
                font.weight: Font.DemiBold
                Accessible.role: Accessible.Heading
            }
            Hint {
                objectName: "card-subtitle"
                width: parent.width
                text: overlay.card.subtitle
                wrap: false
            }
        }
        IconButton {
            id: closeButton
            objectName: "card-close"
            x: parent.width - width - 14
            y: titles.y + (titles.height - height) / 2
            text: "Close"
            symbol: "x"
            size: 26
            onClicked: overlay.closed()
        }
        Divider {
            id: line
            y: titles.y + titles.height + 10
            width: parent.width
        }
        TileGrid {
            id: grid
            objectName: "card-grid"
            visible: overlay.here
            anchors.fill: parent
            anchors.topMargin: line.y + 1
            anchors.leftMargin: 12
            anchors.bottomMargin: footer.height
            topMargin: 10
            bottomMargin: 10
            tileSize: 80
            collection: overlay.card.collection
            columns: Math.max(1, Math.floor((width - 8) / step))
            onColumnsChanged: overlay.card.columns = columns
            model: overlay.card.stickers
            onChosen: tile => overlay.chosen(tile)
        }
        Column {
            visible: !overlay.here
            anchors.centerIn: parent
            anchors.verticalCenterOffset: line.y / 2
            width: parent.width - 60
            spacing: 10

            Icon {
                anchors.horizontalCenter: parent.horizontalCenter
                name: overlay.card.state === SetCard.NobodyOnline ? "user-round-search" : overlay.card.state === SetCard.Incomplete ? "circle-alert" : "loader"
                size: 26
                color: Theme.textSecondary
            }
            ProgressLine {
                visible: overlay.card.state === SetCard.Arriving
                anchors.horizontalCenter: parent.horizontalCenter
                width: 160
                fraction: overlay.card.fraction
            }
            Label {
                objectName: "card-explanation"
                width: parent.width
                text: overlay.card.explanation
                color: Theme.textSecondary
                wrap: true
                horizontalAlignment: Text.AlignHCenter
                Accessible.role: Accessible.AlertMessage
            }
            Button {
                objectName: "card-again"
                visible: overlay.card.state === SetCard.Incomplete
                anchors.horizontalCenter: parent.horizontalCenter
                text: "Try Again"
                onClicked: overlay.card.ask()
            }
            Button {
                objectName: "card-telegram"
                visible: overlay.card.importable
                enabled: !overlay.card.importing
                anchors.horizontalCenter: parent.horizontalCenter
                text: overlay.card.importing ? "Getting it…" : "Get It from Telegram"
                onClicked: overlay.card.importSet()
            }
            Label {
                objectName: "card-failure"
                visible: text !== ""
                width: parent.width
                text: overlay.card.failure
                color: Theme.redText
                font.pixelSize: Theme.Compact
                wrap: true
                horizontalAlignment: Text.AlignHCenter
                Accessible.role: Accessible.AlertMessage
            }
        }
        Item {
            id: footer
            visible: overlay.here
            y: parent.height - height
            width: parent.width
            height: visible ? 54 : 0

            Divider {
                width: parent.width
            }
            Row {
                visible: overlay.card.added
                anchors.centerIn: parent
                spacing: 8

                Icon {
                    anchors.verticalCenter: parent.verticalCenter
                    name: "circle-check"
                    size: 16
                    color: Theme.green
                }
                Label {
                    anchors.verticalCenter: parent.verticalCenter
                    text: "In your stickers"
                }
                TextButton {
                    objectName: "card-remove"
                    anchors.verticalCenter: parent.verticalCenter
                    text: "Remove"
                    onClicked: overlay.card.remove()
                }
            }
            Button {
                objectName: "card-add"
                visible: !overlay.card.added
                anchors.centerIn: parent
                width: parent.width - 24
                text: `Add ${overlay.card.count} Stickers`
                primary: true
                onClicked: overlay.card.add()
            }
        }
    }
}
