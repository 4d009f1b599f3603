import QtQuick

// Base of the sticker views that open over the chat and take the keyboard focus.
FocusScope {
    // Keeps the focus visible for users who got here by keyboard.
    function focusReason() {
        return Window.activeFocusItem?.visualFocus ? Qt.TabFocusReason : Qt.OtherFocusReason;
    }
}
