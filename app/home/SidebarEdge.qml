import QtQuick
import velmo

// The sidebar's right edge, which can be dragged or moved with the arrow keys.
Rectangle {
    id: edge
    objectName: "sidebar-edge"

    required property Home home
    // The width of the window, which limits that of the sidebar.
    required property real room

    // Where the sidebar currently ends. In a small window it is narrower than the user has set it.
    readonly property real end: x + width / 2

    function move(distance) {
        home.resizeSidebar(end + distance, room);
        home.keepSidebarWidth();
    }

    width: 6
    color: area.pressed || activeFocus ? Qt.alpha(Theme.accent, 0.35) : "transparent"
    activeFocusOnTab: true
    Keys.onLeftPressed: move(-20)
    Keys.onRightPressed: move(20)
    Accessible.role: Accessible.Splitter
    Accessible.name: "Width of the list of chats"

    MouseArea {
        id: area

        property real grabbedAt
        property real startWidth

        anchors.fill: parent
        cursorShape: Qt.SplitHCursor
        onPressed: mouse => {
            grabbedAt = mapToItem(null, mouse.x, 0).x;
            startWidth = edge.end;
        }
        onPositionChanged: mouse => {
            edge.home.resizeSidebar(startWidth + mapToItem(null, mouse.x, 0).x - grabbedAt, edge.room);
        }
        onReleased: edge.home.keepSidebarWidth()
        onCanceled: edge.home.keepSidebarWidth()
    }
}
