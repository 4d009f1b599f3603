import QtQuick
import QtQuick.Layouts
import velmo

// A banner above the messages for a group call that the user can join.
Rectangle {
    id: banner

    required property string title
    required property string line
    required property string symbol
    // The object name of the button.
    required property string name
    property bool full: false

    signal joined()

    implicitHeight: 49
    color: Theme.background

    Rectangle {
        anchors.fill: parent
        color: Qt.alpha(Theme.green, 0.12)
    }
    RowLayout {
        anchors.fill: parent
        anchors.leftMargin: 14
        anchors.rightMargin: 14
        spacing: 10

        Rectangle {
            implicitWidth: 28
            implicitHeight: 28
            radius: 14
            color: Theme.green

            Icon {
                anchors.centerIn: parent
                name: banner.symbol
                size: 14
                color: "white"
            }
        }
        Column {
            Layout.fillWidth: true

            Label {
                width: parent.width
                text: banner.title
                font.pixelSize: Theme.Compact
                font.weight: Font.DemiBold
                Accessible.role: Accessible.StaticText
            }
            Label {
                width: parent.width
                text: banner.line
                color: Theme.textSecondary
                font.pixelSize: Theme.Small
                Accessible.role: Accessible.StaticText
            }
        }
        Button {
            objectName: banner.name
            text: banner.full ? "Full" : "Join"
            small: true
            enabled: !banner.full
            Accessible.description: banner.title
            onClicked: banner.joined()
        }
    }
    Divider {
        width: parent.width
        anchors.bottom: parent.bottom
    }
}
