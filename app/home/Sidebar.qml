import QtQuick
import velmo

// The column at the left: who the user is, and everybody they chat with.
Rectangle {
    required property Home home
    color: Theme.sidebar
}
