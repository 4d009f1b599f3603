import QtQuick

// Scrolls by finger on a touch screen. After a flick, the content runs on for a moment. Mice and touchpads are left to
// others.
DragHandler {
    id: finger

    // The content moved by this distance, in pixels.
    signal moved(real distance)

    // Scrolls to the left and right instead of up and down.
    property bool sideways: false

    property real told
    // In pixels per second.
    property real speed
    property real lastMove

    target: null
    acceptedDevices: PointerDevice.TouchScreen
    xAxis.enabled: sideways
    yAxis.enabled: !sideways
    onTranslationChanged: {
        if (!active)
            return;
        const way = sideways ? activeTranslation.x : activeTranslation.y;
        const distance = way - told;
        told = way;
        const now = Date.now();
        speed = 0.5 * speed + 0.5 * distance * 1000 / Math.max(now - lastMove, 4);
        lastMove = now;
        moved(distance);
    }
    onActiveChanged: {
        told = 0;
        if (active) {
            speed = 0;
            lastMove = Date.now();
        } else if (Math.abs(speed) > 150 && Date.now() - lastMove < 60) {
            runOn.start();
        }
    }

    readonly property FrameAnimation runOn: FrameAnimation {
        id: runOn
        onTriggered: {
            finger.moved(finger.speed * frameTime);
            finger.speed *= Math.exp(-3 * frameTime);
            if (Math.abs(finger.speed) < 15)
                stop();
        }
    }

    // A finger that stops the content doesn't press what was moving below it.
    readonly property Item brake: Item {
        parent: finger.parent
        width: parent?.width ?? 0
        height: parent?.height ?? 0
        z: 1
        visible: runOn.running

        TapHandler {
            acceptedDevices: PointerDevice.TouchScreen
            gesturePolicy: TapHandler.ReleaseWithinBounds
            onPressedChanged: {
                if (pressed)
                    runOn.stop();
            }
        }
    }
}
