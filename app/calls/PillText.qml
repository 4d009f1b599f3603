import QtQuick
import velmo

Label {
    color: "white"
    font.pixelSize: Theme.Compact
    Accessible.role: Accessible.StaticText
}
