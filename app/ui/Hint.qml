import QtQuick
import velmo

// Small text that explains.
Label {
    color: Theme.textSecondary
    font.pixelSize: Theme.Small
    wrap: true
    Accessible.role: Accessible.StaticText
}
