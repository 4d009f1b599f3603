import QtQuick
import QtQuick.Templates as T
import velmo

// Actions for a person in the call.
Menu {
    id: menu

    required property RunningCall call
    // A CallTile.
    required property var item
    // Whether this person's files can be saved automatically.
    readonly property bool savable: item.account !== "" && !call.chat.asksForFolder
    readonly property bool removable: call.state.host
    property bool saves: false

    onAboutToShow: saves = call.savesFilesOf(item.account)

    T.MenuItem {
        id: volume
        objectName: "volume-row"
        text: "Volume"
        implicitWidth: 244
        implicitHeight: 60
        horizontalPadding: 9
        topPadding: 6
        focusPolicy: Qt.NoFocus
        // The arrow keys move the slider while this entry is selected.
        Keys.onLeftPressed: slider.step(-5)
        Keys.onRightPressed: slider.step(5)

        contentItem: Column {
            spacing: 3

            // Keeps the menu open when the user clicks next to the slider.
            MouseArea {
                parent: volume
                z: -1
                anchors.fill: parent
            }

            Item {
                width: parent.width
                height: caption.height

                Label {
                    id: caption
                    text: "Volume"
                }
                Label {
                    anchors.right: parent.right
                    text: Math.round(slider.value) + "%"
                    color: Theme.textSecondary
                    font.pixelSize: Theme.Compact
                }
            }
            Slider {
                id: slider

                function step(change) {
                    value = Math.max(from, Math.min(value + change, to));
                    movedTo(value);
                }

                objectName: "volume"
                width: parent.width
                label: "Volume"
                to: 200
                stepSize: 1
                home: 100
                pull: 4
                current: 100 * menu.item.volume
                onMovedTo: value => menu.call.setVolume(menu.item.peer, value / 100)
            }
            Item {
                x: 7
                width: parent.width - 14
                height: 4

                Repeater {
                    model: 5

                    Rectangle {
                        required property int index

                        x: index * (parent.width - 1) / 4
                        width: 1
                        height: 4
                        color: Theme.textFaint
                    }
                }
            }
        }
        background: Rectangle {
            radius: 5
            color: volume.highlighted ? Theme.fill : "transparent"
        }
    }
    MenuItem {
        objectName: "reset-volume"
        visible: Math.abs(menu.item.volume - 1) > 0.005
        text: "Reset Volume"
        onTriggered: menu.call.setVolume(menu.item.peer, 1)
    }
    MenuSeparator {
        visible: menu.savable || menu.removable
    }
    MenuItem {
        objectName: "save-their-files"
        visible: menu.savable
        text: "Save Their Files Automatically"
        symbol: menu.saves ? "check" : ""
        onTriggered: menu.call.saveFilesOf(menu.item.account, !menu.saves)
    }
    MenuItem {
        objectName: "call-remove"
        visible: menu.removable
        text: "Remove from Call"
        destructive: true
        onTriggered: menu.call.remove(menu.item.peer)
    }
}
