import QtQuick
import QtQuick.Layouts
import velmo

// A search card on top of the window. Typing searches, the arrow keys select, and Enter opens.
Rectangle {
    id: view
    objectName: "quick-switcher"

    required property QuickSwitcher switcher

    signal dismissed()

    color: Qt.rgba(0, 0, 0, 0.2)
    Keys.onEscapePressed: dismissed()

    // Keeps the pointer away from what is beneath. Closing is delayed, or the same press would get there.
    MouseArea {
        anchors.fill: parent
        acceptedButtons: Qt.AllButtons
        onPressed: Qt.callLater(view.dismissed)
        onWheel: event => event.accepted = true
        hoverEnabled: true
    }
    FloatingFace {
        id: card
        objectName: "qs-card"
        y: 12
        width: Math.min(parent.width - 32, 520)
        height: column.height + 2
        anchors.horizontalCenter: parent.horizontalCenter
        radius: 14
        color: Theme.page

        MouseArea {
            anchors.fill: parent
            acceptedButtons: Qt.AllButtons
        }
        Column {
            id: column
            x: 1
            y: 1
            width: parent.width - 2

            RowLayout {
                x: 14
                width: parent.width - 28
                height: 44
                spacing: 10

                Icon {
                    name: "search"
                    size: 16
                    color: Theme.textSecondary
                }
                TextField {
                    objectName: "qs-input"
                    focus: true
                    bare: true
                    textSize: 16
                    placeholderText: "Search chats and contacts"
                    onDisplayTextChanged: view.switcher.query = displayText
                    onAccepted: view.switcher.chooseSelected()
                    Keys.onUpPressed: view.switcher.move(-1)
                    Keys.onDownPressed: view.switcher.move(1)
                    // Tab would lead to the items beneath.
                    Keys.onTabPressed: {}
                    Keys.onBacktabPressed: {}
                    Layout.fillWidth: true
                }
            }
            Divider {
                width: parent.width
            }
            Item {
                visible: list.count === 0
                width: parent.width
                height: 68

                Label {
                    anchors.centerIn: parent
                    width: parent.width - 28
                    text: view.switcher.emptyText
                    color: Theme.textSecondary
                    horizontalAlignment: Text.AlignHCenter
                    Accessible.role: Accessible.AlertMessage
                }
            }
            RowsView {
                id: list
                objectName: "qs-list"
                visible: count > 0
                x: 6
                width: parent.width - 12
                height: Math.min(contentHeight + 12, 8 * 46 + 24 + 12, view.height - 24 - 46)
                model: view.switcher.rows
                topMargin: 6
                bottomMargin: 6
                currentIndex: view.switcher.selected
                onCurrentIndexChanged: positionViewAtIndex(currentIndex, ListView.Contain)
                delegate: SwitcherEntry {
                    // Leaves room for the scroll bar.
                    width: list.width - (list.visibleArea.heightRatio < 1 ? 10 : 0)
                    query: view.switcher.query
                    selected: index === view.switcher.selected
                    onClicked: view.switcher.choose(index)
                }
            }
        }
    }
}
