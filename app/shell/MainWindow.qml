import QtQuick
import QtQuick.Templates as T
import velmo

// A plain `Window` doesn't give the keyboard focus back when a menu or dialog closes.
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
    // Colours for the file dialogs that Qt draws itself on desktops without their own.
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
            // Menus and dialogs are destroyed with their view, but not at once, so hide them first.
            const popups = T.Overlay.overlay?.children ?? [];
            for (let place = 0; place < popups.length; ++place)
                popups[place].visible = false;
            setSource("");
            if (shell.lockScreen)
                setSource("LockView.qml", { screen: shell.lockScreen });
            else if (shell.home)
                setSource("HomeView.qml", { home: shell.home });
            // A menu or dialog may have had the keyboard focus.
            forceActiveFocus();
        }
        Component.onCompleted: show(window.shell)
    }
    Timer {
        running: !view.item
        interval: 1000
        onTriggered: view.setSource("OpeningView.qml", { shell: window.shell })
    }
    Connections {
        target: window.shell
        function onViewChanged() { view.show(window.shell); }
    }
}
