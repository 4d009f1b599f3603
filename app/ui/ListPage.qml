import QtQuick
import velmo

// A page that consists of a long list of CardRows. Its other children are only shown while the list is empty.
Rectangle {
    id: page

    property alias title: header.title
    property alias besideTitle: header.besideTitle
    property alias buttons: header.buttons
    property alias model: list.model
    property alias delegate: list.delegate
    property alias list: list
    default property alias whenEmpty: empty.data

    color: Theme.page
    focus: true
    // The Down key enters the list from anywhere on the page.
    Keys.onDownPressed: {
        if (list.count > 0)
            list.goTo(list.currentIndex);
    }

    PageHeader {
        id: header
        width: parent.width
    }
    RowsView {
        id: list
        objectName: page.objectName + "-list"
        anchors.fill: parent
        anchors.topMargin: header.height
        topMargin: Theme.PagePadding
    }
    Column {
        id: empty
        visible: list.count === 0
        y: header.height + Theme.PagePadding
        width: Math.min(parent.width - 2 * Theme.PagePadding, Theme.ColumnWidth)
        anchors.horizontalCenter: parent.horizontalCenter
    }
}
