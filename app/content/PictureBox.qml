import QtQuick
import velmo

// A picture, in a box that has its final size before the picture is loaded. Whatever doesn't fit is cropped.
Clickable {
    id: box

    // A MessageRow.
    required property Item row

    readonly property var file: row.item.file
    readonly property bool loaded: picture.loaded
    readonly property string doing: row.item.mine ? "Sending… " : "Receiving… "

    objectName: "pic-" + file.id
    height: width * Math.max(0.5, Math.min(file.pictureShape, 1.4))
    text: "Picture " + file.name + (file.here ? "" : ", " + status.hint)
    radius: 12
    color: Theme.fill
    hoverColor: Theme.fill
    focusPolicy: row.buttonFocus
    onClicked: {
        if (file.here)
            row.view.home.openPicture(row.item);
        else if (file.fetchable)
            row.view.files.fetch(file);
    }

    FileStatus {
        id: status
        app: box.row.view.home.app
        file: box.file
    }

    contentItem: Item {
        FileImage {
            id: picture
            anchors.fill: parent
            radius: box.radius
            pictures: box.row.view.home.pictures
            file: box.file
        }
        Rectangle {
            visible: !box.file.here && (box.file.underway || status.hint !== "")
            anchors.centerIn: parent
            width: state.width + 24
            height: state.height + 16
            radius: 10
            color: Qt.rgba(0, 0, 0, 0.55)

            Column {
                id: state
                anchors.centerIn: parent
                spacing: 6

                ProgressLine {
                    visible: box.file.underway
                    width: 120
                    fraction: status.fraction
                    color: Qt.rgba(1, 1, 1, 0.3)
                    fillColor: "white"
                }
                Icon {
                    visible: !box.file.underway
                    anchors.horizontalCenter: parent.horizontalCenter
                    name: "circle-arrow-down"
                    size: 22
                    color: "white"
                }
                Label {
                    anchors.horizontalCenter: parent.horizontalCenter
                    text: box.file.underway ? box.doing + Math.round(100 * status.fraction) + "%" : status.hint
                    color: "white"
                    font.pixelSize: Theme.Tiny
                }
            }
        }
        Rectangle {
            visible: box.file.mime === "image/gif"
            x: 8
            y: 8
            width: gif.width + 10
            height: gif.height + 2
            radius: 4
            color: Qt.rgba(0, 0, 0, 0.45)

            Label {
                id: gif
                anchors.centerIn: parent
                text: "GIF"
                color: "white"
                font.pixelSize: Theme.Tiny
                font.weight: Font.Bold
            }
        }
    }
}
