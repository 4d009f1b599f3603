import QtQuick
import QtQuick.Layouts
import velmo

// Lists the files and pictures sent in a group, with their current state.
ListPage {
    id: page
    objectName: "group-files-page"

    required property Group group

    signal closed()

    title: "Files and Photos"
    buttons: TextButton {
        objectName: "files-done"
        text: "Info"
        onClicked: page.closed()
    }
    model: files.rows
    delegate: CardRow {
        id: row

        readonly property var file: item.file

        SectionRow {
            id: line
            width: parent.width
            focus: true
            focusPolicy: row.tabFocus
            Accessible.role: Accessible.ListItem
            Accessible.name: `${row.file.name}, ${row.item.line}`

            background: FocusRing {
                visible: line.visualFocus
                radius: Theme.CardRadius
            }
            contentItem: RowLayout {
                spacing: 10

                Rectangle {
                    implicitWidth: 36
                    implicitHeight: 36
                    radius: 6
                    color: Theme.fill

                    Icon {
                        anchors.centerIn: parent
                        name: row.file.icon
                        size: 18
                        color: Theme.textSecondary
                    }
                    Picture {
                        anchors.fill: parent
                        radius: parent.radius
                        image: row.file.smallPicture
                    }
                }
                ColumnLayout {
                    spacing: 0

                    Label {
                        text: row.file.name
                        Layout.fillWidth: true
                    }
                    Hint {
                        text: row.item.line
                        wrap: false
                        Layout.fillWidth: true
                    }
                }
                Icon {
                    visible: row.file.here
                    name: "circle-check"
                    size: 15
                    color: Theme.green
                }
                Hint {
                    visible: row.file.underway
                    text: Math.round(100 * status.fraction) + "%"
                }
                Button {
                    objectName: "get-" + row.file.id
                    visible: row.file.fetchable
                    small: true
                    text: row.file.failed ? "Try Again" : "Get"
                    focusPolicy: row.tabFocus
                    onClicked: actions.fetch(row.file)
                    Accessible.description: row.file.name
                }
            }
        }
        FileStatus {
            id: status
            app: page.group.app
            file: row.file
        }
    }

    Section {
        heading: "0 files"

        SectionRow {
            contentItem: Label {
                text: "No files or photos yet."
                color: Theme.textSecondary
            }
        }
    }

    readonly property GroupFiles files: GroupFiles {
        id: files
        group: page.group
    }
    readonly property FileActions actions: FileActions {
        id: actions
        app: page.group.app
    }
}
