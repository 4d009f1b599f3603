import QtQuick
import QtQuick.Layouts
import velmo

// Creates and joins calls by link.
Page {
    id: page
    objectName: "call-link-page"

    required property Home home
    readonly property bool inCall: home.calls.call !== null
    readonly property bool free: !inCall && !links.busy

    title: "Call"
    buttons: TextButton {
        objectName: "call-link-done"
        text: "Done"
        onClicked: page.home.closePage()
    }

    Section {
        footnote: "Direct call, up to 4 people, free. You'll get a link to share."

        SectionRow {
            contentItem: Item {
                implicitHeight: start.height

                Button {
                    id: start
                    objectName: "start-link-call"
                    text: "Start a Call"
                    small: true
                    primary: true
                    enabled: page.free
                    onClicked: links.startDirect()
                }
            }
        }
    }
    Section {
        footnote: "Goes through the server, encrypted end to end. Uses your traffic; you need to stay in the call. "
            + "You'll get a link to share."

        SectionRow {
            contentItem: Item {
                implicitHeight: startGroup.height

                SymbolButton {
                    id: startGroup
                    objectName: "start-group-call"
                    text: "Start a Group Call (up to 20)"
                    symbol: "users"
                    small: true
                    enabled: page.free
                    onClicked: links.startGroup()
                }
            }
        }
    }
    Section {
        heading: "Join with a link"

        SectionRow {
            contentItem: ColumnLayout {
                spacing: 10

                TextField {
                    objectName: "call-link"
                    text: links.link
                    placeholderText: "Paste a call link"
                    // Selects the old link, so that pasting replaces it.
                    onActiveFocusChanged: {
                        if (activeFocus)
                            Qt.callLater(selectAll);
                    }
                    onTextEdited: links.link = text
                    onAccepted: links.join()
                    Layout.fillWidth: true
                }
                Button {
                    objectName: "join-link-call"
                    text: "Join"
                    small: true
                    enabled: page.free
                    onClicked: links.join()
                }
            }
        }
    }
    Hint {
        id: status
        objectName: "call-link-status"
        x: 10
        width: parent.width - 20
        visible: text !== ""
        text: links.failure !== "" ? links.failure : page.inCall ? "You're in a call." : ""
        color: links.failure !== "" ? Theme.redText : Theme.textSecondary
        font.pixelSize: Theme.Compact
        Accessible.role: Accessible.AlertMessage
    }

    readonly property LinkCall links: LinkCall {
        id: links
        app: page.home.app
        calls: page.home.calls
        link: page.home.pageText
        onDone: page.home.closePage()
    }
}
