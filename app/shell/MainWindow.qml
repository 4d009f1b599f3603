import QtQuick
import QtQuick.Templates as T
import velmo

// Of all windows only this kind gives the keyboard back when a menu or dialog closes.
T.ApplicationWindow {
    id: window

    required property Shell shell

    title: shell.home?.title ?? "velmo"
    width: 1000
    height: 680
    minimumWidth: 720
    minimumHeight: 460
    visible: true
    color: Theme.background

    Loader {
        id: view
        anchors.fill: parent
        focus: true

        function show(home) {
            setSource("");
            if (home)
                setSource("HomeView.qml", { home: home });
        }
        Component.onCompleted: show(window.shell.home)
    }
    Connections {
        target: window.shell
        function onHomeChanged() { view.show(window.shell.home); }
    }
}
