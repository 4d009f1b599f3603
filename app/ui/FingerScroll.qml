import QtQuick

// Notices a finger that moves up or down on a touch screen. Mice and touchpads are left to others.
DragHandler {
    signal moved(real distance)

    property real told

    target: null
    acceptedDevices: PointerDevice.TouchScreen
    xAxis.enabled: false
    onActiveChanged: told = 0
    onTranslationChanged: {
        const distance = activeTranslation.y - told;
        told = activeTranslation.y;
        moved(distance);
    }
}
