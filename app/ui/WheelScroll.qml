import QtQuick

// Scrolls a Flickable or a list like desktops do: a touchpad or a finger moves it directly, a notch of the mouse wheel
// makes it glide, and dragging with the mouse is left to the content. The view must set `interactive: false`.
WheelHandler {
    id: handler

    required property Flickable view

    readonly property real lowest: view.originY
    readonly property real highest: Math.max(lowest, view.originY + view.contentHeight - view.height)

    function scrollTo(y) {
        glide.stop();
        view.contentY = Math.max(lowest, Math.min(y, highest));
    }

    function glideBy(distance) {
        const from = glide.running ? glide.to : view.contentY;
        glide.stop();
        glide.to = Math.max(lowest, Math.min(from + distance, highest));
        glide.start();
    }

    // If all of the content is in view, the wheel is left to whatever surrounds the view.
    enabled: highest > lowest
    target: null
    acceptedDevices: PointerDevice.Mouse | PointerDevice.TouchPad
    onWheel: event => {
        if (event.pixelDelta.y !== 0)
            scrollTo(view.contentY - event.pixelDelta.y);
        else
            glideBy(-0.6 * event.angleDelta.y);
    }

    readonly property FingerScroll finger: FingerScroll {
        parent: handler.view
        enabled: handler.enabled
        onMoved: distance => handler.scrollTo(handler.view.contentY - distance)
    }

    readonly property NumberAnimation glide: NumberAnimation {
        id: glide
        target: handler.view
        property: "contentY"
        duration: 150
        easing.type: Easing.OutQuad
    }
}
