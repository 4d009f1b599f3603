import QtQuick
import velmo

// Shows how many sticker sets the user has, and opens the Stickers page.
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
