import QtQuick

// Shows a view whose file is only read when it is needed: `onShownChanged: load("FindBar.qml", { view: view })`.
Loader {
    property bool shown: false

    function load(file, properties) {
        if (shown)
            setSource(file, properties);
        else
            setSource("");
    }

    visible: shown
}
