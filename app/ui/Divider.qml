import QtQuick
import velmo

Rectangle {
    implicitHeight: 1
    color: Theme.border
}
