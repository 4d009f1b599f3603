import QtQuick
import velmo

// A button that is only its words, in the small print of something.
TextButton {
    id: control

    horizontalPadding: 5
    verticalPadding: 2

    contentItem: Label {
        text: control.text
        color: control.textColor
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
    }
}
