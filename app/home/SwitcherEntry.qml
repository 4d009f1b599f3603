import QtQuick
import QtQuick.Layouts
import velmo

// A row of the quick switcher: a chat, a contact or a message.
Item {
    id: entry

    required property int index
    required property var item
    property string query
    property bool selected

    readonly property bool isMessage: item.message !== ""

    signal clicked()

    // The text field keeps the focus, so screen readers have to be told what the arrow keys have reached.
    readonly property string reached: selected ? [item.title, item.detail].filter(Boolean).join(", ") : ""
    onReachedChanged: ScreenReaders.tell(entry, reached)

    implicitHeight: row.y + row.height

    Label {
        x: 10
        height: 24
        visible: text !== ""
        text: entry.item.heading
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
        verticalAlignment: Text.AlignVCenter
        Accessible.role: Accessible.Heading
    }
    ListRow {
        id: row
        objectName: "qs-row-" + entry.index
        y: entry.item.heading !== "" ? 24 : 0
        width: entry.width
        implicitHeight: 46
        focusPolicy: Qt.NoFocus
        text: entry.item.title
        Accessible.description: entry.item.detail
        color: entry.selected ? Qt.alpha(Theme.accent, 0.2) : "transparent"
        hoverColor: entry.selected ? color : Theme.fillFaint
        onClicked: entry.clicked()

        contentItem: RowLayout {
            spacing: 10

            Item {
                implicitWidth: 32
                implicitHeight: 32

                PersonAvatar {
                    visible: !entry.isMessage
                    identity: entry.item.identity
                    name: entry.item.title
                    size: 32
                    presence: entry.item.presence
                    ring: Theme.page
                }
                Icon {
                    anchors.centerIn: parent
                    visible: entry.isMessage
                    name: "message-circle"
                    size: 18
                    color: Theme.textSecondary
                }
            }
            ColumnLayout {
                spacing: 1

                RowLayout {
                    spacing: entry.isMessage ? 6 : 4

                    Icon {
                        visible: entry.item.secret
                        name: "lock"
                        size: 11
                        color: Theme.textSecondary
                    }
                    Label {
                        text: entry.item.title
                        Layout.fillWidth: true
                    }
                    Label {
                        visible: text !== ""
                        text: entry.item.time
                        color: Theme.textSecondary
                        font.pixelSize: Theme.Tiny
                    }
                }
                MarkedLine {
                    visible: text !== ""
                    text: entry.item.detail
                    query: entry.isMessage ? entry.query : ""
                    color: Theme.textSecondary
                    markColor: Theme.text
                    Layout.fillWidth: true
                }
            }
            CountBadge {
                visible: !entry.isMessage && count > 0
                count: entry.item.unread
            }
            Label {
                visible: entry.selected
                text: "↩"
                color: Theme.textSecondary
                font.pixelSize: Theme.Compact
                Accessible.ignored: true
            }
        }
    }
}
