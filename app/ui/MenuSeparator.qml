import QtQuick
import QtQuick.Templates as T
import velmo

T.MenuSeparator {
    implicitHeight: 11
    height: visible ? implicitHeight : 0

    contentItem: Item {
        Divider {
            anchors.verticalCenter: parent.verticalCenter
            x: 9
            width: parent.width - 18
        }
    }
}
