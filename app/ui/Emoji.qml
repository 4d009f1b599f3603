import QtQuick
import velmo

// A single emoji. Other fonts would draw some of them, such as a heart, as letters.
Label {
    font.family: "Noto Color Emoji"
    horizontalAlignment: Text.AlignHCenter
    verticalAlignment: Text.AlignVCenter
}
