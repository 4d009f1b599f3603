import QtQuick
import velmo

// Loads the page that covers the chat when it opens, and unloads it when it closes. The item with `focus: true` gets
// the keyboard focus.
Loader {
    id: loader

    required property Home home

    function show() {
        setSource("");
        if (home.page !== Home.NoPage)
            setSource(home.pageFile, { home: home });
    }

    // If no item has `focus: true`, the first Tab leads to the first item of the page.
    Keys.onTabPressed: nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason)
    Component.onCompleted: show()
    Connections {
        target: loader.home
        function onPageChanged() { loader.show(); }
    }
}
