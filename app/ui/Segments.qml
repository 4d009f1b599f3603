import QtQuick
import velmo

// A choice between a few options that are all visible. It never changes `current` itself: store the choice when
// `chosen` is emitted.
Rectangle {
    id: control

    // Each option is a text, or { text, dot } with a state for PresenceDot.
    required property var options
    required property int current
    // The options' objectNames are this name followed by their number.
    property string names: objectName
    // The number of options in a line.
    property int columns: options.length
    // Whether `chosen` is also emitted for the current option.
    property bool choosesAgain: false
    // The background of the current option. In dark mode, the colour of a card would hardly stand out here.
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
                // Replaces the shadow while the control is disabled, because the shadow would shine through the faded
                // background.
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
                    z: -2 // below the background
                }
            }
        }
    }
}
