import QtQuick

// Stickers that open over the chat, and take the keyboard.
FocusScope {
    // Whoever came by the keyboard sees where it is.
    function focusReason() {
        return Window.activeFocusItem?.visualFocus ? Qt.TabFocusReason : Qt.OtherFocusReason;
    }
}
