import QtQuick
import velmo

// Where the user writes.
FocusScope {
    id: bar

    required property ChatView view

    implicitHeight: 60

    Connections {
        target: bar.view
        function onComposerWanted() { bar.forceActiveFocus(); }
    }
}
