import QtQuick
import velmo

// Shows the current choice and opens a menu of all choices. It never changes `current` itself: store the choice when
// `chosen` is emitted.
Clickable {
    id: control

    required property var options
    required property int current
    // What the choice is about, for screen readers.
    property string label

    signal chosen(int index)

    radius: 7
    horizontalPadding: 10
    verticalPadding: 4
    color: Theme.fill
    text: options[current]
    Accessible.name: label === "" ? text : label + ": " + text
    onClicked: menu.popup(control, 0, height + 4)

    contentItem: Row {
        spacing: 6

        Label {
            text: control.text
        }
        Icon {
            anchors.verticalCenter: parent.verticalCenter
            name: "chevron-down"
            size: 12
            color: Theme.textSecondary
        }
    }
    readonly property Menu menu: Menu {
        id: menu

        Repeater {
            model: control.options
            MenuItem {
                required property int index
                required property string modelData

                objectName: control.objectName + "-" + index
                text: modelData
                symbol: index === control.current ? "check" : ""
                onTriggered: control.chosen(index)
            }
        }
    }
}
