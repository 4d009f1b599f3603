import QtQuick
import velmo

// Text for ids, links and paths.
Label {
    color: Theme.textSecondary
    font.family: Theme.monospace
    font.pixelSize: Theme.Small
    Accessible.role: Accessible.StaticText
}
