import QtQuick
import velmo

// A progress bar. `fraction` goes from 0 to 1.
Rectangle {
    id: line

    required property real fraction
    property color fillColor: Theme.accent

    implicitHeight: 4
    radius: height / 2
    color: Theme.border
    Accessible.role: Accessible.ProgressBar
    Accessible.name: Math.round(100 * fraction) + "%"

    Rectangle {
        width: parent.width * Math.max(0, Math.min(1, line.fraction))
        height: parent.height
        radius: parent.radius
        color: line.fillColor
    }
}
