import QtQuick

// Notices clicks of the right button. Without the devices, any finger on a touch screen would count as one.
TapHandler {
    acceptedButtons: Qt.RightButton
    acceptedDevices: PointerDevice.AllDevices & ~PointerDevice.TouchScreen
}
