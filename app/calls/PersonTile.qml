import QtQuick
import velmo

// A person in the call: their camera, or their avatar on a background in their colours.
Item {
    id: tile

    enum Mode { Shared, Small, Large }

    required property int index
    // A CallTile.
    required property var item
    required property RunningCall call
    // The colour behind the tile.
    required property color ground
    required property int mode
    readonly property bool server: call.state.server
    readonly property real corner: mode === PersonTile.Large ? 0 : mode === PersonTile.Small ? 10 : server ? 14 : 20
    readonly property bool hasPicture: video.item !== null && video.item.videoSize.width > 0
    readonly property real avatarSize: mode === PersonTile.Small ? 40 : mode === PersonTile.Large ? 120
        : Math.min(server ? 64 : 86, 0.55 * height, 0.75 * width)
    // In a low tile, the avatar moves up to make room for the name.
    readonly property real around: (height - avatarSize) / 2
    readonly property real lift: Math.max(0, Math.min((server && !hasSmallName ? 45 : 24) - around, around - 4))
    readonly property bool hasSmallName: mode === PersonTile.Small || height < 100

    // The tile got the keyboard focus.
    signal focused()

    function enlarge() {
        if (mode !== PersonTile.Large)
            call.stage.enlarge(item.peer, false);
    }
    function openMenu(place) {
        if (item.own)
            return;
        menu.active = true;
        menu.item.popup(tile, place.x, place.y);
    }

    TileFace {
        visible: !tile.hasPicture
        anchors.fill: parent
        identity: tile.item.identity
        radius: tile.corner
    }
    Rectangle {
        visible: tile.hasPicture
        anchors.fill: parent
        color: "black"
    }
    Loader {
        id: video
        active: tile.item.camera
        anchors.fill: parent
        sourceComponent: VideoView {
            videos: tile.call.videos
            peer: tile.item.peer
            cover: tile.server
            mirrored: tile.item.own
        }
    }
    Repeater {
        model: tile.hasPicture && tile.corner > 0 ? 4 : 0

        VideoCorner {
            required property int index

            size: tile.corner
            x: index === 1 || index === 2 ? tile.width - width : 0
            y: index >= 2 ? tile.height - height : 0
            rotation: 90 * index
            color: tile.ground
        }
    }
    Item {
        visible: !tile.hasPicture
        anchors.centerIn: parent
        anchors.verticalCenterOffset: -tile.lift
        width: tile.avatarSize
        height: tile.avatarSize

        Rectangle {
            visible: tile.item.level > 0
            anchors.centerIn: parent
            width: tile.avatarSize + Math.min(0.18 * tile.item.level * tile.avatarSize + 10, 2 * (tile.around - tile.lift))
            height: width
            radius: width / 2
            color: "transparent"
            border.width: 3
            border.color: Qt.rgba(1, 1, 1, Math.min(1, 0.35 + 0.65 * tile.item.level))
        }
        Rectangle {
            id: cameraOff
            visible: tile.item.own && !tile.item.camera && !tile.server
            anchors.fill: parent
            radius: width / 2
            color: Qt.rgba(1, 1, 1, 0.18)

            Icon {
                anchors.centerIn: parent
                name: "video-off"
                size: 0.36 * tile.avatarSize
                color: "white"
            }
        }
        Avatar {
            visible: !cameraOff.visible
            identity: tile.item.identity
            name: tile.item.avatarName
            size: tile.avatarSize
        }
    }
    // The tile itself. A double click or Enter enlarges it.
    Clickable {
        id: face
        objectName: "tile-" + tile.item.peer
        anchors.fill: parent
        text: tile.item.name
        background: FocusRing {
            visible: face.visualFocus
            radius: tile.corner
        }
        Accessible.description: tile.item.mic ? "" : "Muted"
        Keys.onReturnPressed: tile.enlarge()
        Keys.onEnterPressed: tile.enlarge()
        Keys.onSpacePressed: tile.enlarge()
        Keys.onPressed: event => {
            event.accepted = event.key === Qt.Key_Menu
                || (event.key === Qt.Key_F10 && event.modifiers & Qt.ShiftModifier);
            if (event.accepted)
                tile.openMenu(Qt.point(width / 2, height / 2));
        }
        onDoubleClicked: tile.enlarge()
        onActiveFocusChanged: if (activeFocus) tile.focused()
    }
    Item {
        anchors.fill: parent

        HoverHandler {
            id: pointer
        }
        RightClick {
            onTapped: eventPoint => tile.openMenu(eventPoint.position)
        }
    }
    ScreenButton {
        objectName: "tile-max-" + tile.item.peer
        visible: tile.mode === PersonTile.Shared && tile.height >= 60 && (pointer.hovered || activeFocus)
        anchors.right: parent.right
        anchors.rightMargin: 10
        y: 10
        text: "Maximize"
        symbol: "maximize-2"
        Accessible.description: tile.item.name
        onClicked: tile.enlarge()
    }
    Column {
        readonly property real margin: tile.hasSmallName ? 6 : 10

        x: margin
        width: tile.width - 2 * margin
        anchors.bottom: parent.bottom
        anchors.bottomMargin: margin
        spacing: 6

        Rectangle {
            visible: words.text !== "" && tile.mode !== PersonTile.Small
            width: words.width + 16
            height: words.height + 8
            radius: 10
            color: Qt.rgba(0, 0, 0, 0.55)

            Label {
                id: words
                x: 8
                y: 4
                width: Math.min(implicitWidth, tile.width - 36)
                text: tile.item.caption
                color: "white"
                font.pixelSize: Theme.Compact
                font.weight: Font.Medium
                wrap: true
                maximumLineCount: 2
                Accessible.role: Accessible.StaticText
            }
        }
        TileName {
            item: tile.item
            small: tile.hasSmallName
            showsSound: tile.server
            room: parent.width
        }
    }
    Loader {
        id: menu
        active: false
        sourceComponent: PersonMenu {
            call: tile.call
            item: tile.item
        }
    }
}
