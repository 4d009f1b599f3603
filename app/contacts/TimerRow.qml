import QtQuick
import velmo

// Sets after which time messages disappear. It always shows `seconds`, so the owner has to store the new value on
// `chosen`.
SettingRow {
    id: row

    required property int seconds
    // The object name of the choices, which is followed by their index.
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
