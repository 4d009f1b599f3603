import QtQuick
import velmo

// What somebody wrote, with its links.
Item {
    id: view

    required property string content
    // The text isn't what was written, but says why that can't be shown.
    property bool standsIn: false
    property string query
    // How the keyboard gets to the links.
    property int linkFocus: Qt.TabFocus

    signal linkOpened(string address)

    implicitWidth: text.implicitWidth
    implicitHeight: text.height

    TextEdit {
        id: text
        width: parent.width
        enabled: false
        readOnly: true
        textFormat: TextEdit.PlainText
        wrapMode: TextEdit.Wrap
        font.pixelSize: Theme.Body
        font.italic: view.standsIn
        color: view.standsIn ? Theme.textSecondary : Theme.text
        Accessible.ignored: true

        MessageDocument {
            id: writer
            document: text.textDocument
            text: view.content
            query: view.query
        }
    }
    Repeater {
        model: writer.links
        delegate: Clickable {
            required property var modelData
            required property int index

            objectName: "link-" + index
            x: modelData.place.x
            y: modelData.place.y
            width: modelData.place.width
            height: modelData.place.height
            text: modelData.address
            radius: 2
            hoverColor: "transparent"
            focusPolicy: view.linkFocus
            Accessible.role: Accessible.Link
            onClicked: view.linkOpened(text)

            Rectangle {
                y: parent.height - 3
                width: parent.width
                height: 1
                color: Theme.accent
            }
        }
    }
}
