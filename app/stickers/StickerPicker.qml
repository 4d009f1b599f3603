import QtQuick
import velmo

// The panel for choosing a sticker or a GIF. It covers the composer.
StickerOverlay {
    id: picker
    objectName: "sticker-picker"

    required property StickerCollection collection
    // Whether file dialogs open inside this window, where a script can use them.
    required property bool inWindow

    readonly property bool showsGifs: panel.tab === StickerPanel.Gifs
    // The item that should have the keyboard focus.
    readonly property Item place: showsGifs ? (panel.hasGifs ? gifs : noGifs) : panel.hasSets ? stickers : noSets

    signal chosen(var tile)
    signal manageWanted()

    function takeFocus() {
        place.takeFocus(focusReason());
    }
    function showGifs(on) {
        panel.tab = on ? StickerPanel.Gifs : StickerPanel.Stickers;
    }

    implicitWidth: 392
    implicitHeight: 440

    readonly property StickerPanel panel: StickerPanel {
        id: panel
        collection: picker.collection
        stickerColumns: Math.max(1, Math.floor((stickers.width - 8) / stickers.step))
        gifColumns: Math.max(1, Math.floor((gifs.width - 4) / gifs.step))
        // The item that had the focus may be gone.
        onChanged: Qt.callLater(picker.keepFocus)
    }
    function keepFocus() {
        stickers.startAt(stickers.currentIndex);
        // After a removal the next tile gets the focus. Show that, since Enter would send it.
        if (removing || Window.activeFocusItem === picker)
            place.takeFocus(removing ? Qt.TabFocusReason : Qt.OtherFocusReason);
        removing = false;
    }
    property bool removing: false

    readonly property StickerWork work: StickerWork {
        id: work
        collection: picker.collection
    }

    FloatingFace {
        anchors.fill: parent
        radius: 12
        color: Theme.page

        // Keeps clicks, the wheel and tooltips from what lies below.
        HoverHandler {
            blocking: true
        }
        MouseArea {
            anchors.fill: parent
            acceptedButtons: Qt.AllButtons
            onWheel: {}
        }
    }
    // The grid comes first, so that it gets the focus. The Tab key then leads to the controls above it.
    TileGrid {
        id: stickers
        objectName: "sticker-grid"
        visible: !picker.showsGifs && panel.hasSets
        anchors.fill: parent
        anchors.topMargin: 75
        anchors.leftMargin: 12
        anchors.bottomMargin: 1
        collection: picker.collection
        columns: panel.stickerColumns
        model: panel.stickers
        onChosen: tile => picker.chosen(tile)
        onMenuWanted: (tile, button, place) => {
            // Recent stickers come from several sets, so they have no menu.
            if (!button.objectName.startsWith("st-recent-"))
                stickerMenu.show(tile, button, place);
        }
    }
    TileGrid {
        id: gifs
        objectName: "gif-grid"
        visible: picker.showsGifs && panel.hasGifs && work.status === ""
        anchors.fill: parent
        anchors.topMargin: 48
        anchors.leftMargin: 18
        anchors.bottomMargin: 1
        tileSize: 116
        collection: picker.collection
        columns: panel.gifColumns
        model: panel.gifs
        onChosen: tile => picker.chosen(tile)
        onMenuWanted: (tile, button, place) => gifMenu.show(tile, button, place)
    }
    Segments {
        x: 10
        y: (40 - height) / 2
        objectName: "sticker-tab"
        options: ["Stickers", "GIFs"]
        current: panel.tab
        onChosen: tab => picker.showGifs(tab === 1)
    }
    Row {
        anchors.right: parent.right
        anchors.rightMargin: 10
        y: (40 - height) / 2
        spacing: 6

        IconButton {
            objectName: "gifs-add"
            visible: picker.showsGifs
            text: "Add GIF files"
            symbol: "plus"
            size: 26
            onClicked: files.open()
        }
        IconButton {
            objectName: picker.showsGifs ? "gifs-manage" : "stickers-manage"
            text: picker.showsGifs ? "Your GIFs" : "Import sticker sets, or change yours"
            symbol: picker.showsGifs ? "settings" : "square-plus"
            size: 26
            onClicked: picker.manageWanted()
        }
    }

    SectionStrip {
        id: strip
        visible: stickers.visible
        x: 8
        y: 40
        width: parent.width - 16
        height: 34
        collection: picker.collection
        model: panel.sections
        onChosen: row => {
            stickers.positionViewAtIndex(row, ListView.Beginning);
            stickers.startAt(row);
        }
    }
    Divider {
        visible: strip.visible
        y: strip.y + strip.height
        width: parent.width
    }
    Label {
        objectName: "gifs-progress"
        visible: picker.showsGifs && text !== ""
        anchors.centerIn: parent
        text: work.status
        color: Theme.textSecondary
        font.pixelSize: Theme.Compact
        Accessible.role: Accessible.AlertMessage
    }
    EmptyPicker {
        id: noSets
        visible: !picker.showsGifs && !panel.hasSets
        symbol: "face-slightly-smiling"
        title: "No stickers yet"
        hint: "Import your sets from Telegram (their links), or make one from pictures."
        buttonText: "Import Stickers…"
        buttonName: "stickers-import"
        onChosen: picker.manageWanted()
    }
    EmptyPicker {
        id: noGifs
        visible: picker.showsGifs && !panel.hasGifs && work.status === ""
        symbol: "images"
        title: "No GIFs yet"
        hint: "Save a GIF from a chat (right-click it → Save GIF), or add GIF files."
        buttonText: "Add GIF Files…"
        buttonName: "gifs-add-files"
        onChosen: files.open()
    }

    TileMenu {
        id: stickerMenu
        MenuItem {
            objectName: "sticker-remove"
            text: "Remove from Set"
            symbol: "circle-minus"
            onTriggered: {
                picker.removing = true;
                picker.collection.removeSticker(stickerMenu.tile.set, stickerMenu.tile.sha);
            }
        }
    }
    TileMenu {
        id: gifMenu
        MenuItem {
            objectName: "gif-remove"
            text: "Remove from My GIFs"
            symbol: "circle-minus"
            onTriggered: {
                picker.removing = true;
                picker.collection.removeGif(gifMenu.tile.sha);
            }
        }
    }
    FilePicker {
        id: files
        inWindow: picker.inWindow
        acceptLabel: "Add"
        onPicked: files => work.addGifs(files)
    }
}
