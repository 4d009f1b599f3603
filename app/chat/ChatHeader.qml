import QtQuick
import velmo

// Who the chat is with, and what can be done with it as a whole.
Rectangle {
    required property ChatView view

    implicitHeight: Theme.HeaderHeight
    color: Theme.surface
}
