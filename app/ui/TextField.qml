import QtQuick
import QtQuick.Templates as T
import velmo

// A single-line text field. Enter emits `accepted`.
T.TextField {
    id: control

    // Draws no box, for places that draw their own around it.
    property bool bare: false
    property int textSize: Theme.Body
    // See EditMenu.
    property alias paster: menu.paster

    implicitWidth: 200
    implicitHeight: Math.max(contentHeight, placeholder.implicitHeight) + topPadding + bottomPadding
    leftPadding: bare ? 0 : 10
    rightPadding: leftPadding
    topPadding: bare ? 0 : 7
    bottomPadding: topPadding
    font: Theme.font(textSize)
    color: Theme.text
    placeholderTextColor: Theme.textSecondary
    selectionColor: Theme.accent
    selectedTextColor: "white"
    selectByMouse: true
    verticalAlignment: TextInput.AlignVCenter
    Accessible.name: placeholderText
    // Shows the beginning of a long text while nobody is editing it.
    onActiveFocusChanged: {
        if (focusReason !== Qt.PopupFocusReason)
            ensureVisible(activeFocus ? cursorPosition : 0);
    }
    HoverHandler { cursorShape: Qt.IBeamCursor }
    FieldEmoji { field: control }
    Keys.onPressed: event => event.accepted = event.matches(StandardKey.Paste) && menu.pasteFiles()
    onReleased: event => {
        if (event.button === Qt.RightButton)
            menu.popup(event.x, event.y);
    }
    EditMenu {
        id: menu
        field: control
    }

    Label {
        id: placeholder
        x: control.leftPadding
        y: control.topPadding
        width: control.width - control.leftPadding - control.rightPadding
        height: control.height - control.topPadding - control.bottomPadding
        visible: control.length === 0 && control.preeditText === ""
        text: control.placeholderText
        color: control.placeholderTextColor
        font.pixelSize: control.textSize
        verticalAlignment: Text.AlignVCenter
        Accessible.ignored: true
    }

    background: Rectangle {
        visible: !control.bare
        radius: 7
        color: Theme.fillFaint
        border.width: control.activeFocus ? 2 : 1
        border.color: control.activeFocus ? Theme.accent : Theme.border
    }
}
