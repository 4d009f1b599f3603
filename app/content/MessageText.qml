import QtQuick
import velmo

// The text of a message with its links. Selecting text with the mouse doesn't take the keyboard focus from the field
// where the user is writing.
Item {
    id: view

    required property string text
    property string query
    // Names to highlight after an "@".
    property var mentions: []
    property alias weight: editor.font.weight
    // The focus policy of the links.
    property int linkFocus: Qt.TabFocus

    readonly property string selectedText: writer.written(editor.selectionStart, editor.selectionEnd)

    signal linkOpened(string address)

    function deselect() { editor.deselect(); }

    implicitWidth: editor.implicitWidth
    implicitHeight: editor.height

    TextEdit {
        id: editor
        width: parent.width
        readOnly: true
        selectByMouse: true
        activeFocusOnPress: false
        selectionColor: Theme.accent
        selectedTextColor: "white"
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
            mentions: view.mentions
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
