import QtQuick
import velmo

// The online status that others see.
Section {
    id: section

    required property AppModel app

    footnote: "Your contacts see it while you're online, end to end. Do Not Disturb keeps alerts quiet. Invisible shows you "
        + "offline; messages still reach you."

    SettingRow {
        label: "Status"

        Segments {
            objectName: "state"
            options: [
                { text: "Online", dot: PresenceDot.Online },
                { text: "Idle", dot: PresenceDot.Idle },
                { text: "Do Not Disturb", dot: PresenceDot.DoNotDisturb },
                { text: "Invisible", dot: PresenceDot.Offline }
            ]
            current: section.app.myState
            choosesAgain: true // choosing the same status again removes its time limit
            onChosen: index => section.app.setState(index)
        }
    }
}
