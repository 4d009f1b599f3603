import QtQuick
import QtQuick.Layouts
import velmo

// A one-line message about the state of the program.
RowLayout {
    id: banner

    required property string symbol
    required property string text
    property string tip
    property color color: Theme.textSecondary

    spacing: 6
    Layout.leftMargin: 16
    Layout.rightMargin: 16
    Layout.bottomMargin: 6

    Icon {
        name: banner.symbol
        size: 12
        color: banner.color
    }
    Label {
        text: banner.text
        color: Contrast.readable(banner.color, Theme.sidebar)
        font.pixelSize: Theme.Small
        Layout.fillWidth: true
    }
    Tip {
        text: banner.tip
    }
}
