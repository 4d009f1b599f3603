import QtQuick
import QtQuick.Layouts
import velmo

// Looks like a search box and opens the quick switcher.
Clickable {
    id: control

    text: "Search"
    tip: "Search chats and contacts"
    implicitHeight: 28
    horizontalPadding: 8
    radius: 7
    color: Theme.fill

    contentItem: RowLayout {
        spacing: 6

        Icon {
            name: "search"
            size: 13
            color: Theme.textSecondary
        }
        Label {
            text: control.text
            color: Theme.textSecondary
            font.pixelSize: Theme.Compact
            Layout.fillWidth: true
        }
        Label {
            text: "Ctrl+K"
            color: Theme.textSecondary
            font.pixelSize: Theme.Small
        }
    }
}
