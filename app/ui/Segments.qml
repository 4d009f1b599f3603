import QtQuick
import velmo

// One of a few choices, all in view. It shows what `current` says and never changes it: on `chosen`, store the choice.
Rectangle {
    id: control

    // Each a text, or { text, dot } with a state that PresenceDot shows.
    required property var options
    required property int current
    // Of the choices themselves, with their numbers after it.
    property string names: objectName
    // Of them in a line.
    property int columns: options.length
    // The current one can be chosen, too.
    property bool choosesAgain: false
    // Of the current one. In the dark a card has nearly the colour of what lies around it here.
    readonly property color face: Theme.dark ? "#505053" : Theme.card

    signal chosen(int index)

    implicitWidth: row.implicitWidth + 4
    implicitHeight: row.implicitHeight + 4
    radius: 7
    color: Theme.fill

    Grid {
        id: row
        x: 2
        y: 2
        columns: control.columns
        spacing: 2

        Repeater {
            model: control.options

            Clickable {
                id: segment

                required property int index
                required property var modelData
                readonly property bool selected: index === control.current

                objectName: control.names + "-" + index
                text: modelData.text ?? modelData
                radius: 5
                horizontalPadding: 9
                verticalPadding: 3
                color: selected ? control.face : "transparent"
                hoverColor: color
                checkable: true
                isOn: selected
                onClicked: if (!selected || control.choosesAgain) control.chosen(index)

                contentItem: Row {
                    spacing: 5

                    PresenceDot {
                        anchors.verticalCenter: parent.verticalCenter
                        visible: segment.modelData.dot !== undefined
                        width: 10
                        height: 10
                        presence: segment.modelData.dot ?? PresenceDot.None
                        ring: segment.selected ? control.face : Theme.page
                    }
                    Label {
                        text: segment.text
                        font.pixelSize: Theme.Compact
                    }
                }
                // The shadow would shine through a pale face.
                Rectangle {
                    visible: segment.selected && !segment.enabled
                    anchors.fill: parent
                    radius: segment.radius
                    color: "transparent"
                    border.color: Theme.border
                }
                SoftShadow {
                    anchors.fill: parent
                    visible: segment.selected && segment.enabled
                    radius: segment.radius
                    z: -2 // under the face
                }
            }
        }
    }
}
