import QtQuick
import velmo

// What somebody wrote, with its links.
TextEdit {
    id: view

    required property string content
    property string query

    enabled: false
    readOnly: true
    textFormat: TextEdit.PlainText
    wrapMode: TextEdit.Wrap
    font.pixelSize: Theme.Body
    color: Theme.text
    Accessible.ignored: true

    MessageDocument {
        id: writer
        document: view.textDocument
        text: view.content
        query: view.query
    }
    Repeater {
        model: writer.underlines
        delegate: Rectangle {
            required property rect modelData

            x: modelData.x
            y: modelData.y
            width: modelData.width
            height: 1
            color: Theme.accent
        }
    }
}
