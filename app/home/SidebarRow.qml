import QtQuick
import QtQuick.Layouts
import velmo

// A chat in the sidebar, or the row that leads to the contact requests.
FocusScope {
    id: entry

    required property var item
    required property bool selected

    readonly property bool isChat: item.chat !== ""
    readonly property bool strong: selected && isChat
    readonly property color ink: strong ? "white" : Theme.text
    readonly property color softInk: strong ? Qt.rgba(1, 1, 1, 0.8) : Theme.textSecondary

    signal clicked()
    signal menuRequested(Item row, point place)

    implicitHeight: row.y + row.height + 2

    Label {
        x: 16
        y: 10
        visible: text !== ""
        text: entry.item.heading
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
        Accessible.role: Accessible.Heading
    }
    ListRow {
        id: row
        objectName: entry.isChat ? "conv-" + entry.item.chat : "requests-row"
        x: 8
        y: entry.item.heading !== "" ? 30 : 0
        width: entry.width - 16
        focus: true
        focusPolicy: entry.ListView.isCurrentItem || activeFocus ? Qt.TabFocus : Qt.NoFocus
        text: entry.item.title
        Accessible.description: entry.item.spoken
        selected: entry.selected
        color: entry.strong ? Theme.accent : entry.selected ? Qt.alpha(Theme.text, 0.08) : "transparent"
        hoverColor: entry.selected ? color : Theme.fillFaint
        onClicked: entry.clicked()
        onMenuRequested: place => entry.menuRequested(row, place)

        contentItem: RowLayout {
            spacing: 12

            Item {
                implicitWidth: 44
                implicitHeight: 44

                PersonAvatar {
                    visible: entry.isChat
                    identity: entry.item.identity
                    name: entry.item.title
                    size: 44
                    presence: entry.item.presence
                    ring: entry.strong ? Theme.accent : Theme.sidebar
                }
                Icon {
                    anchors.centerIn: parent
                    visible: !entry.isChat
                    name: "user-round-search"
                    size: 24
                    color: Theme.accent
                }
            }
            ColumnLayout {
                spacing: 3

                RowLayout {
                    spacing: 4

                    Icon {
                        visible: entry.item.secret
                        name: "lock"
                        size: 11
                        color: entry.softInk
                    }
                    Label {
                        text: entry.item.title
                        color: entry.ink
                        font.weight: Font.DemiBold
                        Layout.fillWidth: true
                        Layout.maximumWidth: Math.ceil(implicitWidth)
                    }
                    // These items come and go, so they are in a Row. A layout that is resized meanwhile would never
                    // position them.
                    Row {
                        spacing: 4

                        Label {
                            visible: text !== ""
                            text: entry.item.emoji
                            anchors.verticalCenter: parent.verticalCenter
                            font.pixelSize: Theme.Small
                        }
                        Icon {
                            visible: entry.item.muted
                            name: "bell-off"
                            anchors.verticalCenter: parent.verticalCenter
                            size: 11
                            color: entry.softInk
                        }
                        Loader {
                            visible: active
                            active: entry.item.talking > 0
                            anchors.verticalCenter: parent.verticalCenter
                            sourceComponent: Row {
                                objectName: "voice-" + entry.item.chat
                                spacing: 2

                                Icon {
                                    anchors.verticalCenter: parent.verticalCenter
                                    name: "radio"
                                    size: 11
                                    color: talking.color
                                }
                                Label {
                                    id: talking
                                    text: entry.item.talking
                                    color: entry.strong ? entry.softInk : Contrast.readable(Theme.green, Theme.sidebar)
                                    font.pixelSize: Theme.Tiny
                                    font.weight: Font.DemiBold
                                }
                                Tip {
                                    text: "In the voice channel: " + entry.item.talking
                                }
                            }
                        }
                    }
                    Item {
                        Layout.fillWidth: true
                    }
                    Label {
                        text: entry.item.time
                        color: entry.softInk
                        font.pixelSize: Theme.Tiny
                        // Not elided, since a layout that is resized between two changes keeps the width of the first
                        // text.
                        elide: Text.ElideNone
                    }
                }
                RowLayout {
                    spacing: 6
                    // Has the same height with and without a badge.
                    Layout.minimumHeight: 20

                    Label {
                        text: entry.item.line
                        color: entry.softInk
                        font.pixelSize: Theme.Small
                        Layout.fillWidth: true
                    }
                    Row {
                        spacing: 6

                        Loader {
                            visible: active
                            active: entry.item.mentions > 0
                            anchors.verticalCenter: parent.verticalCenter
                            sourceComponent: Pill {
                                objectName: "at-" + entry.item.chat
                                color: entry.strong ? "white" : Theme.accent

                                Label {
                                    anchors.centerIn: parent
                                    text: "@"
                                    color: entry.strong ? Theme.accent : "white"
                                    font.pixelSize: Theme.Small
                                    font.weight: Font.Bold
                                }
                                Tip {
                                    text: "You were mentioned"
                                }
                            }
                        }
                        Loader {
                            visible: active
                            active: entry.item.unread > 0
                            anchors.verticalCenter: parent.verticalCenter
                            sourceComponent: CountBadge {
                                count: entry.item.unread
                                color: entry.strong ? "white" : entry.item.muted ? Theme.textFaint : Theme.accent
                                textColor: entry.strong ? Theme.accent : "white"
                            }
                        }
                    }
                }
            }
        }
    }
}
