import QtQuick
import QtQuick.Templates as T
import velmo

// The base of everything that can be clicked. Its text is also its name for screen readers.
T.AbstractButton {
    id: control

    // The text of its tooltip.
    property string tip
    property real radius: 6
    property color color: "transparent"
    property color hoverColor: Theme.fill
    property int cursorShape: Qt.PointingHandCursor

    // The state of a `checkable` control. A click doesn't change it; that is up to the owner. Screen readers only see a
    // button's own `checkable` and `checked`, not those of `Accessible`.
    property bool isOn: false

    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    // The Tab key can reach it, but a click doesn't take the focus from a text field.
    focusPolicy: Qt.TabFocus
    onPressed: {
        if (hovered)
            Tips.spend(background);
    }
    // Whether it lost its focus ring to a menu, a dialog or another window. The ring comes back with the focus.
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
    // Called by screen readers.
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
            // On a solid background the ring is drawn outside, where it stands out in any colour.
            readonly property int gap: control.color.a === 1 ? 3 : 0

            anchors.fill: parent
            anchors.margins: -gap
            radius: parent.radius + gap
            visible: control.visualFocus
        }
        // Not directly in the control: with a handler of its own, it would treat every mouse button as a click.
        Tip {
            text: control.tip
            cursorShape: control.cursorShape
        }
    }
}
