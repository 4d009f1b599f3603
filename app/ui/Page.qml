import QtQuick
import velmo

// A page that replaces the chat: a header above a scrolling column of sections.
Rectangle {
    id: page

    property alias title: header.title
    property alias besideTitle: header.besideTitle
    property alias buttons: header.buttons
    default property alias sections: column.data
    // Stays visible below the scrolling part.
    property alias footer: footer.data

    // Scrolls to an item in the sections, even if it has only just appeared.
    function show(item) {
        layOut(column);
        area.show(item);
    }
    // Lays out nested columns immediately; otherwise each of them would wait for the next frame.
    function layOut(item) {
        for (let i = 0; i < item.children.length; ++i)
            layOut(item.children[i]);
        if (item instanceof Column)
            item.forceLayout();
    }

    color: Theme.page

    PageHeader {
        id: header
        width: parent.width
    }
    ScrollArea {
        id: area
        objectName: page.objectName + "-scroll"
        anchors.fill: parent
        anchors.topMargin: header.height
        anchors.bottomMargin: footer.height

        Column {
            id: column
            width: Math.min(parent.width - 2 * Theme.PagePadding, Theme.ColumnWidth)
            anchors.horizontalCenter: parent.horizontalCenter
            topPadding: Theme.PagePadding
            bottomPadding: Theme.PagePadding
            spacing: Theme.SectionGap
        }
    }
    Divider {
        visible: footer.height > 0
        anchors.top: footer.top
        width: parent.width
    }
    Column {
        id: footer
        width: column.width
        anchors.horizontalCenter: parent.horizontalCenter
        anchors.bottom: parent.bottom
    }
}
