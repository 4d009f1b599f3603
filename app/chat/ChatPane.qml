import QtQuick
import velmo

// The open chat. It stays while a page covers it.
FocusScope {
    required property Home home
    // Empty while no chat is open.
    required property string chat
}
