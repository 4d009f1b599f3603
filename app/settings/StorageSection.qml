import QtQuick
import QtQuick.Layouts
import velmo

// Whether received files are saved automatically, and where.
Section {
    id: section

    required property Home home

    signal failed()

    heading: "Storage"
    footnote: storage.isFixed ? "Set for this run (--downloads, or a test run's own folder)."
        : "Into a velmo folder there with your name, a folder in it for each person named as you see them; the chat keeps a preview. To change it for one person, open their chat's Info. Big files from people who aren't contacts wait for a click. Secret chats always keep files inside the app."

    SettingRow {
        label: "Save received files automatically"

        Switch {
            objectName: "save-received"
            text: "Save received files automatically"
            on: storage.savesFiles
            onToggled: on => storage.saveFiles(on)
        }
    }
    SectionRow {
        contentItem: ColumnLayout {
            spacing: 4

            RowLayout {
                spacing: 12

                Label {
                    text: "Received files go to"
                    Layout.fillWidth: true
                }
                TextButton {
                    objectName: "downloads-default"
                    visible: !storage.isFixed && !storage.isUsualFolder
                    text: "Default"
                    onClicked: storage.takeUsualFolder()
                }
                TextButton {
                    objectName: "downloads-change"
                    visible: !storage.isFixed
                    text: "Change…"
                    Layout.rightMargin: -rightPadding
                    onClicked: place.open()
                }
            }
            Code {
                objectName: "downloads-folder"
                text: storage.folder
                Layout.fillWidth: true
            }
        }
    }

    readonly property Storage storage: Storage {
        id: storage
        app: section.home.app
        onFailed: section.failed()
    }
    FilePicker {
        id: place
        inWindow: section.home.scripted
        kind: DesktopFileDialog.Folder
        acceptLabel: "Choose"
        onPicked: folders => storage.chooseFolder(folders[0])
    }
}
