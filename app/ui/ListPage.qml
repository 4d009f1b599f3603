import QtQuick
import velmo

// A page that is a long list: each row is a CardRow. What else it holds stands over the list, for as long as that is
// empty.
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
    // The arrow keys begin in the list, wherever the keyboard is.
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
