import QtQuick

// The moving part of a Switch.
Item {
    id: place

    required property bool on
    // Animates the movement, for when the user has just switched it.
    property bool glides: false
    property color color: "white"

    Rectangle {
        x: place.on ? parent.width - width - 2 : 2
        anchors.verticalCenter: parent.verticalCenter
        width: 18
        height: 18
        radius: 9
        color: place.color

        Behavior on x {
            enabled: place.glides
            NumberAnimation { duration: 100 }
        }
    }
}
