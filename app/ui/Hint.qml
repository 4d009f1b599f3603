import QtQuick
import velmo

// Small explanatory text.
Label {
    color: Theme.textSecondary
    font.pixelSize: Theme.Small
    wrap: true
    Accessible.role: Accessible.StaticText
}
