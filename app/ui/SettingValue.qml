import QtQuick
import velmo

// What a SettingRow says at its right.
Label {
    height: 22
    color: Theme.textSecondary
    verticalAlignment: Text.AlignVCenter
}
