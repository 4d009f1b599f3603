import QtQuick
import QtQuick.Layouts
import QtQuick.Templates as T
import velmo

// Asks for confirmation, usually because an action can't be undone. On `confirmed`, the owner starts the action through
// the dialog's `errand`.
T.Popup {
    id: dialog

    required property string title
    required property string message
    required property string confirmText
    // The action can't be undone.
    property bool destructive: true
    // Runs the action. The dialog shows its progress or failure, and closes when it is done.
    property Errand errand
    property string failure
    property bool busy: false

    signal confirmed()
    signal done()

    parent: T.Overlay.overlay
    anchors.centerIn: parent
    width: Math.min(380, parent ? parent.width - 40 : 380)
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    padding: 20
    modal: true
    focus: true
    closePolicy: busy ? T.Popup.NoAutoClose : T.Popup.CloseOnEscape
    onAboutToShow: {
        failure = "";
        busy = false;
    }
    onOpened: confirm.forceActiveFocus()

    readonly property Connections progress: Connections {
        target: dialog.errand
        function onChanged() {
            dialog.busy = dialog.errand.busy;
            dialog.failure = dialog.errand.failure;
        }
        function onDone() {
            dialog.close();
            dialog.done();
        }
    }

    T.Overlay.modal: Rectangle {
        color: Qt.rgba(0, 0, 0, 0.3)
    }
    background: FloatingFace {
        radius: 12
    }
    contentItem: ColumnLayout {
        spacing: 8
        Accessible.role: Accessible.Dialog
        Accessible.name: dialog.title

        Label {
            objectName: "dialog-title"
            text: dialog.title
            font.pixelSize: Theme.Subtitle
            font.weight: Font.DemiBold
            wrap: true
            Layout.fillWidth: true
        }
        Label {
            text: dialog.message
            color: Theme.textSecondary
            wrap: true
            Layout.fillWidth: true
        }
        Hint {
            objectName: "dialog-failure"
            visible: text !== ""
            text: dialog.failure
            color: Theme.redText
            Layout.fillWidth: true
        }
        Row {
            spacing: 10
            Layout.alignment: Qt.AlignRight
            Layout.topMargin: 10

            Button {
                objectName: "dialog-cancel"
                text: "Cancel"
                enabled: !dialog.busy
                onClicked: dialog.close()
            }
            Button {
                id: confirm
                objectName: "dialog-confirm"
                text: dialog.confirmText
                primary: true
                destructive: dialog.destructive
                enabled: !dialog.busy
                onClicked: {
                    dialog.failure = "";
                    dialog.confirmed();
                }
            }
        }
    }
}
