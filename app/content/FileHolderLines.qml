import QtQuick
import velmo

// Shows under a file that the user sent who has it. For several people, it shows only their number until expanded.
Column {
    id: lines

    // A MessageRow.
    required property Item row
    // The available width.
    required property real room

    readonly property string file: row.item.file.id
    readonly property bool areMany: holders.people.length > 1

    spacing: 3

    FileHolders {
        id: holders
        app: lines.row.view.home.app
        file: lines.file
    }
    TextButton {
        objectName: "deliv-" + lines.file
        visible: lines.areMany
        x: -4
        small: true
        text: holders.summary
        textColor: Theme.textSecondary
        focusPolicy: lines.row.buttonFocus
        onClicked: lines.row.view.unfold(objectName)
    }
    // Side by side, since a column with everybody in a large group would be taller than the window.
    Flow {
        visible: people.count > 0
        width: lines.areMany ? lines.room : implicitWidth
        spacing: 3

        Repeater {
            id: people
            model: !lines.areMany || lines.row.view.unfolded.includes("deliv-" + lines.file) ? holders.people : []
            delegate: Row {
                id: person

                required property var modelData
                required property int index

                spacing: 6
                rightPadding: 12

                Hint {
                    width: Math.min(implicitWidth, 140)
                    wrap: false
                    text: person.modelData.name
                }
                Hint {
                    text: "·"
                }
                Icon {
                    visible: person.modelData.hasIt
                    anchors.verticalCenter: parent.verticalCenter
                    name: "circle-check"
                    size: 11
                    color: Theme.green
                }
                Hint {
                    objectName: `holder-${lines.file}-${person.index}`
                    text: person.modelData.state
                }
            }
        }
    }
}
