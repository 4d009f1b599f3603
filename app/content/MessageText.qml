import QtQuick
import velmo

// What somebody wrote, with its links.
Item {
    id: view

    required property string text
    property string query
    // How the keyboard gets to the links.
    property int linkFocus: Qt.TabFocus

    signal linkOpened(string address)

    implicitWidth: editor.implicitWidth
    implicitHeight: editor.height

    TextEdit {
        id: editor
        width: parent.width
        enabled: false
        readOnly: true
        textFormat: TextEdit.PlainText
        wrapMode: TextEdit.Wrap
        font.pixelSize: Theme.Body
        color: Theme.text
        Accessible.ignored: true

        MessageDocument {
            id: writer
            document: editor.textDocument
            text: view.text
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
