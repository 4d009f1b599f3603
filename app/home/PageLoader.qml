import QtQuick
import velmo

// The page that lies over the chat. It is made when it opens, and goes when it closes. The keyboard goes to what has
// `focus: true` in it.
Loader {
    id: loader

    required property Home home

    function show() {
        setSource("");
        if (home.page !== Home.NoPage)
            setSource(home.pageFile, { home: home });
    }

    // In a page without such, the first Tab leads to what comes first in it.
    Keys.onTabPressed: nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason)
    Component.onCompleted: show()
    Connections {
        target: loader.home
        function onPageChanged() { loader.show(); }
    }
}
