import QtQuick
import QtQuick.Layouts
import velmo

// The page for managing the user's sticker sets and GIFs, and for adding more.
Page {
    id: page
    objectName: "stickers-page"

    required property Home home
    readonly property StickerCollection collection: home.stickers

    title: "Stickers & GIFs"
    buttons: TextButton {
        objectName: "stickers-done"
        text: "Done"
        onClicked: page.home.closePage()
    }

    readonly property OwnSets sets: OwnSets {
        id: sets
        collection: page.collection
    }
    readonly property StickerWork work: StickerWork {
        id: work
        collection: page.collection
        onChanged: {
            if (status !== "")
                Qt.callLater(page.show, notice);
        }
    }

    Hint {
        id: notice
        objectName: "stickers-status"
        x: 10
        width: parent.width - 20
        visible: text !== ""
        text: work.status
        color: work.failed ? Theme.redText : Theme.textSecondary
        font.pixelSize: Theme.Compact
        Accessible.role: Accessible.AlertMessage
    }
    Section {
        heading: "My Sets"
        footnote: "Right-click a set to rename it or move it in the picker."

        SectionRow {
            visible: sets.count === 0
            contentItem: Label {
                text: "None yet"
                color: Theme.textSecondary
            }
        }
        Repeater {
            model: sets.rows
            delegate: SetRow {
                collection: page.collection
                renaming: page.renamed === item.id
                onMenuWanted: place => menu.show(this, place)
                onRenamed: page.renamed = ""
            }
        }
    }
    Section {
        heading: "From Pictures"
        footnote: "PNG, WebP, JPEG or GIF (GIFs move). Big ones are made 512 px."

        ActionRow {
            id: fromPictures
            name: "from-pictures"
            text: "Choose Pictures or a Folder…"
            onClicked: sources.popup(fromPictures, 12, fromPictures.height)
        }
    }
    Section {
        heading: "From Telegram"
        footnote: "Paste sets' links (in Telegram: a set → Share → Copy Link): the server fetches those from Telegram and keeps nothing. Still stickers come over; animated and video ones can't."

        SectionRow {
            contentItem: RowLayout {
                spacing: 8

                TextField {
                    id: links
                    objectName: "set-links"
                    placeholderText: "t.me/addstickers/…"
                    onAccepted: work.importSets(text)
                    Layout.fillWidth: true
                }
                Button {
                    readonly property int count: work.countSets(links.text)

                    objectName: "get-sets"
                    text: count > 1 ? `Get ${count} Sets` : "Get Set"
                    enabled: count > 0 && !work.busy
                    onClicked: work.importSets(links.text)
                }
            }
        }
    }
    Section {
        heading: "My GIFs"
        footnote: "Save a GIF from a chat from its menu. Your stickers and GIFs stay on this device, in its encrypted database."

        SettingRow {
            label: "GIFs"

            SettingValue {
                objectName: "gif-count"
                text: sets.gifs
            }
        }
        ActionRow {
            name: "gifs-add-files"
            text: "Add GIF Files…"
            onClicked: gifFiles.open()
        }
        ActionRow {
            name: "gifs-remove-all"
            text: "Remove All GIFs"
            textColor: Theme.red
            opacity: sets.gifs > 0 ? 1 : 0.4
            onClicked: removeAll.open()
        }
    }

    // The id of the set whose title is being edited.
    property string renamed

    Menu {
        id: menu

        property var item

        function show(row, place) {
            item = row.item;
            popup(row, place.x, place.y);
        }

        MenuItem {
            objectName: "set-rename"
            text: "Rename…"
            symbol: "pencil"
            onTriggered: page.renamed = menu.item.id
        }
        MenuItem {
            objectName: "set-up"
            text: "Move Up"
            onTriggered: page.collection.moveSet(menu.item.id, -1)
        }
        MenuItem {
            objectName: "set-down"
            text: "Move Down"
            onTriggered: page.collection.moveSet(menu.item.id, 1)
        }
        MenuSeparator {}
        MenuItem {
            objectName: "set-remove"
            text: "Remove"
            symbol: "trash"
            onTriggered: page.collection.removeSet(menu.item.id)
        }
    }
    // Desktop file dialogs choose either files or folders, never both.
    Menu {
        id: sources

        MenuItem {
            objectName: "choose-pictures"
            text: "Pictures…"
            symbol: "images"
            onTriggered: pictures.open()
        }
        MenuItem {
            objectName: "choose-folder"
            text: "A Folder…"
            symbol: "folder"
            onTriggered: folder.open()
        }
    }
    FilePicker {
        id: pictures
        inWindow: page.home.scripted
        acceptLabel: "Make a Set"
        onPicked: files => work.makeSet(files)
    }
    FilePicker {
        id: folder
        inWindow: page.home.scripted
        kind: DesktopFileDialog.Folder
        acceptLabel: "Make a Set"
        onPicked: folders => work.makeSet(folders)
    }
    FilePicker {
        id: gifFiles
        inWindow: page.home.scripted
        acceptLabel: "Add"
        onPicked: files => work.addGifs(files)
    }
    ConfirmDialog {
        id: removeAll
        title: "Remove all your GIFs?"
        message: "They go from this device."
        confirmText: "Remove All"
        onConfirmed: {
            page.collection.removeAllGifs();
            close();
        }
    }
}
