import QtQuick
import velmo

// Shows the picture for a new photo in a round frame, across the whole window.
Rectangle {
    id: view
    objectName: "crop"

    required property PhotoCropper cropper

    color: Qt.rgba(0, 0, 0, 0.92)
    focus: true
    Keys.onPressed: event => {
        const ways = { [Qt.Key_Left]: [10, 0], [Qt.Key_Right]: [-10, 0], [Qt.Key_Up]: [0, 10], [Qt.Key_Down]: [0, -10] };
        event.accepted = true;
        if (event.key in ways)
            cropper.moveBy(...ways[event.key]);
        else if (event.key === Qt.Key_Plus || event.key === Qt.Key_Equal)
            cropper.zoom *= 1.2;
        else if (event.key === Qt.Key_Minus)
            cropper.zoom /= 1.2;
        else if (event.key === Qt.Key_Escape)
            cropper.close();
        else if (event.key === Qt.Key_Return || event.key === Qt.Key_Enter)
            cropper.setPhoto();
        else
            event.accepted = false;
    }

    component ZoomButton: Clickable {
        id: button
        horizontalPadding: 8
        hoverColor: Qt.rgba(1, 1, 1, 0.15)
        contentItem: Label {
            text: button.symbol
            color: Qt.rgba(1, 1, 1, 0.8)
            font.pixelSize: 18
        }
        required property string symbol
    }

    // Keeps the pointer away from what is beneath.
    MouseArea {
        anchors.fill: parent
        hoverEnabled: true
        onWheel: {}
    }
    Column {
        anchors.centerIn: parent
        spacing: 18

        Label {
            anchors.horizontalCenter: parent.horizontalCenter
            text: "Move and Scale"
            color: "white"
            font.pixelSize: 15
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
        }
        Item {
            objectName: "crop-viewport"
            anchors.horizontalCenter: parent.horizontalCenter
            width: 300
            height: 300
            clip: true

            CropFrame {
                cropper: view.cropper
            }
            Rectangle {
                x: -75
                y: -75
                width: 450
                height: 450
                radius: 225
                color: "transparent"
                border.width: 75
                border.color: Qt.rgba(0, 0, 0, 0.6)
            }
            Rectangle {
                anchors.fill: parent
                radius: width / 2
                color: "transparent"
                border.color: Qt.rgba(1, 1, 1, 0.6)
            }
            MouseArea {
                property point last

                anchors.fill: parent
                cursorShape: pressed ? Qt.ClosedHandCursor : Qt.OpenHandCursor
                onPressed: event => last = Qt.point(event.x, event.y)
                onPositionChanged: event => {
                    view.cropper.moveBy(event.x - last.x, event.y - last.y);
                    last = Qt.point(event.x, event.y);
                }
                // A notch of the wheel counts as three lines of 16 pixels.
                onWheel: event => {
                    const way = event.pixelDelta.y !== 0 ? event.pixelDelta.y : event.angleDelta.y * 48 / 120;
                    view.cropper.zoom *= 1 + 0.004 * way;
                }
            }
        }
        Row {
            anchors.horizontalCenter: parent.horizontalCenter
            spacing: 14

            ZoomButton {
                objectName: "zoom-out"
                text: "Zoom out"
                symbol: "−"
                onClicked: view.cropper.zoom /= 1.2
            }
            Label {
                objectName: "crop-zoom"
                anchors.verticalCenter: parent.verticalCenter
                width: 50
                text: Math.round(view.cropper.zoom * 100) + "%"
                color: Qt.rgba(1, 1, 1, 0.8)
                horizontalAlignment: Text.AlignHCenter
            }
            ZoomButton {
                objectName: "zoom-in"
                text: "Zoom in"
                symbol: "+"
                onClicked: view.cropper.zoom *= 1.2
            }
        }
        Label {
            objectName: "crop-problem"
            anchors.horizontalCenter: parent.horizontalCenter
            visible: text !== ""
            text: view.cropper.problem
            color: Theme.redText
            font.pixelSize: Theme.Compact
            Accessible.role: Accessible.AlertMessage
        }
        Row {
            anchors.horizontalCenter: parent.horizontalCenter
            spacing: 12

            Button {
                objectName: "crop-cancel"
                text: "Cancel"
                color: Qt.rgba(1, 1, 1, 0.9)
                hoverColor: "white"
                contentItem: Label {
                    text: "Cancel"
                    color: "black"
                    font.weight: Font.Medium
                }
                onClicked: view.cropper.close()
            }
            Button {
                objectName: "crop-choose"
                text: "Set Photo"
                primary: true
                enabled: !view.cropper.busy
                onClicked: view.cropper.setPhoto()
            }
        }
    }
}
