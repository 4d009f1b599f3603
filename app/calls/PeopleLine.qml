import QtQuick
import velmo

// The duration of the call, and who is in it.
Row {
    id: line

    required property RunningCall call
    property string prefix
    // Whether the duration is visible and has to be updated.
    required property bool ticks
    property real now: Date.now()
    readonly property string time: call.lengthAt(now)
    readonly property string words: {
        const names = [];
        for (let place = 0; place < people.count; ++place)
            names.push(people.itemAt(place)?.name ?? "");
        return `${prefix}${time} · ${names.filter(name => name !== "").join(", ")}`;
    }

    spacing: 4

    Timer {
        interval: 1000
        repeat: true
        triggeredOnStart: true
        running: line.ticks && line.visible && line.Window.visibility !== Window.Hidden
        onTriggered: line.now = Date.now()
    }
    Label {
        text: `${line.prefix}${line.time} ·`
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
    }
    Repeater {
        id: people
        model: line.call.tiles

        Row {
            id: person

            required property int index
            required property var item
            readonly property string name: item.own ? "" : item.name

            visible: !item.own
            spacing: 2

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                visible: !person.item.mic
                name: "mic-off"
                size: 10
                color: Theme.textSecondary
            }
            Label {
                objectName: "present-" + person.item.peer
                // The last name that there is room for ends in "…". The others keep a width: a Row doesn't move items
                // without one, and they would stay hidden after somebody before them has left.
                width: Math.min(implicitWidth, Math.max(1, line.width - person.x - x))
                text: person.name + (person.index + 1 < people.count ? "," : "")
                color: Theme.textSecondary
                font.pixelSize: Theme.Small
            }
        }
    }
}
