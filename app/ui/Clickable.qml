import QtQuick
import QtQuick.Templates as T
import velmo

// What everything that can be clicked has in common. Its text is also its name for screen readers.
T.AbstractButton {
    id: control

    // Shown while the pointer rests on it.
    property string tip
    property real radius: 6
    property color color: "transparent"
    property color hoverColor: Theme.fill
    property int cursorShape: Qt.PointingHandCursor

    // The state of a `checkable` one, which a click doesn't change: whoever uses it does. Screen readers hear of a
    // button's own `checkable` and `checked` only, not of those of `Accessible`.
    property bool isOn: false

    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    // The Tab key reaches it, and a click leaves the caret where somebody writes.
    focusPolicy: Qt.TabFocus
    onPressed: {
        if (hovered)
            Tips.spend(background);
    }
    // A menu, a dialog or another window has the keyboard for a while, and gives it back with the ring.
    property bool lends: false
    onVisualFocusChanged: lends = !visualFocus && [Qt.PopupFocusReason, Qt.ActiveWindowFocusReason].includes(focusReason)
    onActiveFocusChanged: {
        if (activeFocus && lends)
            focusReason = Qt.TabFocusReason;
    }
    checked: isOn
    onClicked: {
        if (checkable)
            checked = Qt.binding(() => isOn);
    }
    // What screen readers do with it.
    function accessiblePressAction() {
        if (enabled)
            clicked();
    }
    function accessibleToggleAction() { accessiblePressAction(); }
    Keys.onReturnPressed: clicked()
    Keys.onEnterPressed: clicked()

    background: Rectangle {
        radius: control.radius
        color: control.hovered && control.enabled ? control.hoverColor : control.color

        FocusRing {
            // Around a solid face, where it stands out in any colour.
            readonly property int gap: control.color.a === 1 ? 3 : 0

            anchors.fill: parent
            anchors.margins: -gap
            radius: parent.radius + gap
            visible: control.visualFocus
        }
        // An item with a handler of its own would take every mouse button for a click.
        Tip {
            text: control.tip
            cursorShape: control.cursorShape
        }
    }
}
