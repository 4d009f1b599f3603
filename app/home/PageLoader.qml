import QtQuick
import velmo

// The page that lies over the chat. It is made when it opens, and goes when it closes. The keyboard goes to what has
// `focus: true` in it.
Loader {
    id: loader

    required property Home home

    Connections {
        target: loader.home
        function onPageChanged() {
            loader.setSource("");
            if (loader.home.page !== Home.NoPage)
                loader.setSource(loader.home.pageFile, { home: loader.home });
        }
    }
}
