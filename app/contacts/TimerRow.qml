import QtQuick
import velmo

// After which time messages disappear. It shows what `seconds` says: on `chosen`, store the choice.
SettingRow {
    id: row

    required property int seconds
    // Of the choices, with their numbers after it.
    required property string names

    readonly property var times: [0, 3600, 86400, 604800]

    signal chosen(int seconds)

    label: "Disappearing messages"

    Segments {
        names: row.names
        options: ["Off", "1 hour", "1 day", "1 week"]
        current: row.times.indexOf(row.seconds)
        opacity: enabled ? 1 : 0.5
        onChosen: index => row.chosen(row.times[index])
    }
}
