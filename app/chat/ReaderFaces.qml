import QtQuick
import velmo

// The people who have received a message from the user. Those who haven't read it are pale.
Clickable {
    id: button

    // A MessageRow.
    required property Item row
    readonly property var readers: row.item.readers
    readonly property var faces: readers.faces

    objectName: "faces-" + row.item.id
    text: readers.groups.map(group => `${group.label}: ${group.names}`).join("; ")
    tip: text
    implicitHeight: 20
    radius: 10
    hoverColor: "transparent"
    focusPolicy: row.buttonFocus
    onClicked: row.view.unfold(objectName)

    contentItem: Row {
        spacing: 3

        Item {
            anchors.verticalCenter: parent.verticalCenter
            width: 4 + 14 * button.faces.length
            height: 18

            Repeater {
                model: button.faces
                delegate: Rectangle {
                    id: face

                    required property var modelData
                    required property int index

                    x: 14 * index
                    width: 18
                    height: 18
                    radius: 9
                    color: Theme.background

                    Avatar {
                        anchors.centerIn: parent
                        size: 15
                        identity: face.modelData.account
                        name: face.modelData.name
                        opacity: face.modelData.hasRead ? 1 : 0.5
                    }
                }
            }
        }
        Label {
            anchors.verticalCenter: parent.verticalCenter
            visible: button.readers.more > 0
            text: "+" + button.readers.more
            color: Theme.textSecondary
            font.pixelSize: Theme.Tiny
            font.weight: Font.DemiBold
        }
    }
}
