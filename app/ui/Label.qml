import QtQuick
import velmo

// Every text of the window that isn't edited. It shows what it is given, letter by letter: people choose names and
// messages, and none of them may turn into markup.
PlainText {
    // One line that ends in "…" where it doesn't fit, or as many as it takes.
    property bool wrap: false

    textFormat: Text.PlainText
    color: Theme.text
    font.pixelSize: Theme.Body
    elide: Text.ElideRight
    wrapMode: wrap ? Text.Wrap : Text.NoWrap
    maximumLineCount: wrap ? 10000 : 1
    horizontalAlignment: Text.AlignLeft
}
