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
        document: view.textDocument
        text: view.content
        query: view.query
    }
}
