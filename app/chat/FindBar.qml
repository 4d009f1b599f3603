import QtQuick
import QtQuick.Layouts
import velmo

// Searches the open chat, and steps through the results.
Rectangle {
    id: bar

    required property ChatView view
    readonly property ChatFind find: view.find

    implicitHeight: row.implicitHeight + 13
    color: Theme.surface

    Connections {
        target: bar.find
        function onWanted() {
            field.forceActiveFocus();
            field.selectAll();
        }
        function onChanged() {
            if (field.displayText !== bar.find.text)
                field.text = bar.find.text;
        }
    }
    RowLayout {
        id: row
        x: 12
        y: 6
        width: parent.width - 24
        spacing: 10

        Icon {
            name: "search"
            size: 14
            color: Theme.textSecondary
        }
        TextField {
            id: field
            objectName: "find-input"
            bare: true
            placeholderText: "Search in this chat"
            onDisplayTextChanged: bar.find.text = displayText
            onAccepted: bar.find.step(1)
            Layout.fillWidth: true
        }
        Label {
            objectName: "find-outcome"
            text: bar.find.outcome
            color: Theme.textSecondary
            font.pixelSize: Theme.Compact
        }
        IconButton {
            objectName: "find-older"
            text: "Older (Return)"
            symbol: "chevron-up"
            size: 24
            opacity: bar.find.count < 2 ? 0.4 : 1
            onClicked: bar.find.step(1)
        }
        IconButton {
            objectName: "find-newer"
            text: "Newer"
            symbol: "chevron-down"
            size: 24
            opacity: bar.find.count < 2 ? 0.4 : 1
            onClicked: bar.find.step(-1)
        }
        TextButton {
            objectName: "find-done"
            text: "Done"
            tip: text
            onClicked: bar.find.close()
        }
    }
    Divider {
        width: parent.width
        anchors.bottom: parent.bottom
    }
}
