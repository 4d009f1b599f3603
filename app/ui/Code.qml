import QtQuick
import velmo

// Ids, links and paths.
Label {
    color: Theme.textSecondary
    font.family: Theme.monospace
    font.pixelSize: Theme.Small
    Accessible.role: Accessible.StaticText
}
