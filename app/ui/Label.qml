import QtQuick
import velmo

// Text that can't be edited. It is always shown literally, so that names and messages can't turn into markup.
PlainText {
    // Breaks the text into as many lines as it needs. Otherwise it is one line that ends in "…" if it doesn't fit.
    property bool wrap: false

    textFormat: Text.PlainText
    color: Theme.text
    font.pixelSize: Theme.Body
    elide: Text.ElideRight
    wrapMode: wrap ? Text.Wrap : Text.NoWrap
    maximumLineCount: wrap ? 10000 : 1
    horizontalAlignment: Text.AlignLeft
}
