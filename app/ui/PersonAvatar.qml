import QtQuick
import velmo

// An avatar with a dot that shows the person's presence.
Avatar {
    id: avatar

    property int presence: PresenceDot.None
    property bool showsOffline: false
    // The colour of the surface behind the avatar.
    property color ring: Theme.background

    PresenceDot {
        anchors.right: parent.right
        anchors.bottom: parent.bottom
        anchors.margins: -1
        visible: presence !== PresenceDot.None && (presence !== PresenceDot.Offline || avatar.showsOffline)
        presence: avatar.presence
        size: Math.max(0.32 * avatar.size, 11)
        ring: avatar.ring
    }
}
