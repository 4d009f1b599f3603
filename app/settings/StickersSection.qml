import QtQuick
import velmo

// The way to the user's stickers and GIFs.
Section {
    id: section

    required property Home home

    signal stickersWanted()

    SettingRow {
        label: "Stickers & GIFs"

        Clickable {
            objectName: "stickers-row"
            text: "Stickers & GIFs, " + count.text
            horizontalPadding: 4
            onClicked: section.stickersWanted()

            contentItem: Row {
                spacing: 6

                SettingValue {
                    id: count
                    text: sets.count === 0 ? "None yet" : sets.count === 1 ? "1 set" : sets.count + " sets"
                }
                Icon {
                    anchors.verticalCenter: parent.verticalCenter
                    name: "chevron-right"
                    size: 13
                    color: Theme.textSecondary
                }
            }
        }
    }

    readonly property OwnSets sets: OwnSets {
        id: sets
        collection: section.home.stickers
    }
}
