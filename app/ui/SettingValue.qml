import QtQuick
import velmo

// The text on the right of a SettingRow.
Label {
    height: 22
    color: Theme.textSecondary
    verticalAlignment: Text.AlignVCenter
}
