import QtQuick

// Scrolls a Flickable or a list as desktops do: a touchpad moves it at once, a notch of a wheel lets it glide, and
// dragging with the mouse is left to what lies in it. The view sets `interactive: false`.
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

    // Over what is all in view, the wheel belongs to what lies around it.
    enabled: highest > lowest
    target: null
    acceptedDevices: PointerDevice.Mouse | PointerDevice.TouchPad
    onWheel: event => {
        if (event.pixelDelta.y !== 0)
            scrollTo(view.contentY - event.pixelDelta.y);
        else
            glideBy(-0.6 * event.angleDelta.y);
    }

    readonly property NumberAnimation glide: NumberAnimation {
        id: glide
        target: handler.view
        property: "contentY"
        duration: 150
        easing.type: Easing.OutQuad
    }
}
