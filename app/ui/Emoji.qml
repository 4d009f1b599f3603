import QtQuick
import velmo

// An emoji by itself. Some, such as a heart, are letters in other fonts.
Label {
    font.family: "Noto Color Emoji"
    horizontalAlignment: Text.AlignHCenter
    verticalAlignment: Text.AlignVCenter
}
