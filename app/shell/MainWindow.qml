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
    // Of the dialogs for files that Qt draws where the desktop has none.
    palette {
        window: Theme.background
        base: Theme.background
        button: Theme.surface
        light: Theme.surface
        midlight: Theme.surface
        mid: Theme.border
        dark: Theme.border
        text: Theme.text
        windowText: Theme.text
        buttonText: Theme.text
        highlight: Theme.accent
        highlightedText: "white"
    }

    Loader {
        id: view
        anchors.fill: parent
        focus: true

        function show(shell) {
            // Menus and dialogs go with the view that has them, but not at once.
            const popups = T.Overlay.overlay?.children ?? [];
            for (let place = 0; place < popups.length; ++place)
                popups[place].visible = false;
            setSource("");
            if (shell.lockScreen)
                setSource("LockView.qml", { screen: shell.lockScreen });
            else if (shell.home)
                setSource("HomeView.qml", { home: shell.home });
            // A menu or dialog may have had the keyboard.
            forceActiveFocus();
        }
        Component.onCompleted: show(window.shell)
    }
    Timer {
        running: !view.item
        interval: 1000
        onTriggered: view.setSource("OpeningView.qml")
    }
    Connections {
        target: window.shell
        function onViewChanged() { view.show(window.shell); }
    }
}
