import QtQuick
import velmo

// A screen that somebody shares. It can be zoomed and moved.
Rectangle {
    id: screen

    required property RunningCall call
    required property bool enlarged
    readonly property CallStage stage: call.stage
    readonly property ScreenZoom zoom: stage.zoom
    readonly property string peer: stage.screen
    readonly property bool zoomed: zoom.factor > 1.01
    readonly property string sharer: stage.sharer

    readonly property bool hasPicture: video.videoSize.width > 0

    objectName: "screen-" + peer
    color: "black"
    radius: enlarged ? 0 : 16
    clip: true

    Binding {
        target: screen.zoom
        property: "view"
        value: Qt.size(screen.width, screen.height)
    }
    Binding {
        target: screen.zoom
        property: "video"
        value: video.videoSize
    }
    VideoView {
        id: video
        videos: screen.call.videos
        peer: screen.peer
        screen: true
        // Fills the whole view until the size of the picture is known. After that, the item and its picture grow with
        // the zoom.
        x: screen.hasPicture ? screen.zoom.place.x : 0
        y: screen.hasPicture ? screen.zoom.place.y : 0
        width: screen.hasPicture ? screen.zoom.place.width : screen.width
        height: screen.hasPicture ? screen.zoom.place.height : screen.height
    }
    Label {
        visible: !screen.hasPicture
        anchors.centerIn: parent
        width: Math.min(implicitWidth, parent.width - 40)
        text: `Waiting for ${screen.sharer}'s screen…`
        color: Qt.rgba(1, 1, 1, 0.6)
        Accessible.role: Accessible.StaticText
    }
    Item {
        anchors.fill: parent

        HoverHandler {
            cursorShape: drag.active ? Qt.ClosedHandCursor : screen.zoomed ? Qt.OpenHandCursor : Qt.ArrowCursor
        }
        DragHandler {
            id: drag

            property vector2d last

            target: null
            enabled: screen.zoomed
            onActiveChanged: last = Qt.vector2d(0, 0)
            onActiveTranslationChanged: {
                if (!active)
                    return;
                screen.zoom.moveBy(activeTranslation.x - last.x, activeTranslation.y - last.y);
                last = Qt.vector2d(activeTranslation.x, activeTranslation.y);
            }
        }
        TapHandler {
            gesturePolicy: TapHandler.ReleaseWithinBounds
            onDoubleTapped: eventPoint => {
                if (screen.enlarged)
                    screen.zoom.zoomTo(screen.zoomed ? 1 : 2, eventPoint.position);
                else
                    screen.stage.enlarge(screen.peer, true);
            }
        }
        WheelHandler {
            target: null
            acceptedDevices: PointerDevice.Mouse | PointerDevice.TouchPad
            acceptedModifiers: Qt.KeyboardModifierMask
            onWheel: event => {
                const held = event.modifiers & (Qt.ControlModifier | Qt.AltModifier | Qt.MetaModifier);
                const place = Qt.point(event.x, event.y);
                if (event.pixelDelta.y === 0 && event.pixelDelta.x === 0)
                    screen.zoom.zoomTo(screen.zoom.factor * Math.pow(1.15, event.angleDelta.y / 120 * 3), place);
                else if (held)
                    screen.zoom.zoomTo(screen.zoom.factor * (1 + 0.005 * event.pixelDelta.y), place);
                else if (screen.zoomed)
                    screen.zoom.moveBy(event.pixelDelta.x, event.pixelDelta.y);
            }
        }
        PinchHandler {
            property real before: 1

            target: null
            onActiveChanged: {
                if (active)
                    before = screen.zoom.factor;
                else if (screen.zoom.factor < 1.04)
                    screen.zoom.step(ScreenZoom.Fit);
            }
            onActiveScaleChanged: if (active) screen.zoom.zoomTo(before * activeScale, centroid.position)
        }
    }
    Rectangle {
        x: 12
        y: 10
        width: title.width + 20
        height: title.height + 8
        radius: height / 2
        color: Qt.rgba(0, 0, 0, 0.5)

        Label {
            id: title
            objectName: "screen-title"
            readonly property string size: screen.hasPicture
                ? ` · ${video.videoSize.width}×${video.videoSize.height}` : ""

            x: 10
            y: 4
            width: Math.min(implicitWidth, screen.width - 180)
            text: `${screen.sharer}'s screen${size}${screen.zoomed ? ` · ${Math.round(100 * screen.zoom.factor)}%` : ""}`
            color: "white"
            font.pixelSize: Theme.Small
            font.weight: Font.DemiBold
            Accessible.role: Accessible.StaticText
        }
    }
    Repeater {
        model: screen.enlarged ? 0 : 4

        VideoCorner {
            required property int index

            size: screen.radius
            x: index === 1 || index === 2 ? screen.width - width : 0
            y: index >= 2 ? screen.height - height : 0
            rotation: 90 * index
            color: "#171717"
        }
    }
    ScreenButton {
        objectName: "screen-max-" + screen.peer
        visible: !screen.enlarged
        anchors.right: close.left
        anchors.rightMargin: 8
        y: 8
        size: 30
        text: "Maximize"
        symbol: "maximize-2"
        onClicked: screen.stage.enlarge(screen.peer, true)
    }
    ScreenButton {
        id: close
        objectName: "screen-close-" + screen.peer
        visible: !screen.enlarged
        anchors.right: parent.right
        anchors.rightMargin: 10
        y: 8
        size: 30
        text: "Stop watching"
        symbol: "x"
        onClicked: screen.stage.watch(screen.peer, false)
    }
}
