import QtQuick
import QtQuick.Layouts
import velmo

// Into which chats messages are sent on, and what the user says about them.
Rectangle {
    id: page
    objectName: "forward-page"

    required property Home home

    readonly property bool searches: forwarding.targetCount > 4

    color: Theme.page

    readonly property Forwarding forwarding: Forwarding {
        id: forwarding
        home: page.home
        messages: page.home.pageText.split(" ")
    }
    // It scrolls with the list. In the list itself, a row that is found would take the keyboard from who is searching.
    Column {
        id: question
        z: 1
        x: (page.width - width) / 2
        y: list.y - list.contentY + (list.headerItem?.y ?? 0)
        width: Math.min(page.width - 2 * Theme.PagePadding, Theme.ColumnWidth)
        bottomPadding: Theme.SectionGap
        spacing: Theme.SectionGap

        Section {
            Repeater {
                model: forwarding.previews
                delegate: ForwardedLines {
                    required property var modelData
                    message: modelData
                }
            }
            SectionRow {
                visible: forwarding.others > 0
                contentItem: Label {
                    text: `and ${forwarding.others} more`
                    color: Theme.textSecondary
                    font.pixelSize: Theme.Compact
                }
            }
            SectionRow {
                contentItem: TextField {
                    objectName: "fw-comment"
                    bare: true
                    focus: !page.searches
                    placeholderText: "Add a message"
                    onAccepted: forwarding.send()
                    onTextChanged: forwarding.comment = text
                }
            }
        }
        Section {
            visible: page.searches

            SectionRow {
                contentItem: RowLayout {
                    spacing: 6

                    Icon {
                        name: "search"
                        size: 14
                        color: Theme.textSecondary
                    }
                    TextField {
                        objectName: "fw-search"
                        bare: true
                        focus: page.searches
                        placeholderText: "Search chats"
                        onDisplayTextChanged: forwarding.query = displayText
                        Layout.fillWidth: true
                    }
                }
            }
        }
        Section {
            visible: forwarding.targetCount === 0
            heading: "Send to"

            SectionRow {
                contentItem: Label {
                    text: "No chats to forward to yet."
                    color: Theme.textSecondary
                }
            }
        }

        WheelScroll {
            view: list
        }
    }
    PageHeader {
        id: header
        z: 2
        title: "Forward"
        width: parent.width
    }
    RowsView {
        id: list
        objectName: "forward-list"
        anchors.fill: parent
        anchors.topMargin: header.height
        anchors.bottomMargin: bar.height
        topMargin: Theme.PagePadding
        model: forwarding.targets
        header: Item {
            height: question.height
        }
        delegate: CardRow {
            id: row

            ListRow {
                objectName: "fw-" + row.item.chat
                width: parent.width
                inCard: true
                text: row.item.title + (row.item.chosen ? ", chosen" : "")
                focus: true
                focusPolicy: row.tabFocus
                onClicked: forwarding.toggle(row.item.chat)

                contentItem: RowLayout {
                    spacing: 10

                    Avatar {
                        identity: row.item.identity
                        name: row.item.title
                        size: 34
                    }
                    ColumnLayout {
                        spacing: 0

                        Label {
                            text: row.item.title
                            Layout.fillWidth: true
                        }
                        Hint {
                            visible: row.item.group
                            text: "Group"
                        }
                    }
                    Icon {
                        name: row.item.chosen ? "circle-check" : "circle"
                        size: 20
                        color: row.item.chosen ? Theme.accent : Theme.textFaint
                    }
                }
            }
        }
    }
    Rectangle {
        id: bar
        anchors.bottom: parent.bottom
        width: parent.width
        height: buttons.height + 20
        color: Theme.surface

        Divider {
            width: parent.width
        }
        Row {
            id: buttons
            anchors.right: parent.right
            anchors.rightMargin: 16
            y: 10
            spacing: 10

            Button {
                objectName: "fw-cancel"
                text: "Cancel"
                onClicked: page.home.closePage()
            }
            Button {
                objectName: "fw-send"
                primary: true
                text: forwarding.sendText
                enabled: forwarding.chosenCount > 0
                onClicked: forwarding.send()
            }
        }
    }
}
