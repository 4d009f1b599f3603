import QtQuick
import velmo

// How velmo fits into this PC: the app menu, opening at login, and what the close button does.
Section {
    id: section

    required property ThisPc pc

    readonly property string atLogin: pc.hasTray
        ? "velmo starts in the tray when you sign in, so calls and files reach you; with a PIN, it asks for it first. "
            + (pc.keepsRunning ? "Closing its window keeps it running there (Quit in its menu, or Ctrl+Q, quits)."
                : "Closing its window quits it.")
        : "velmo starts minimised when you sign in, so calls and files reach you; with a PIN, it asks for it first. "
            + "This desktop has no tray: closing velmo's window quits it."

    heading: "This PC"
    footnote: pc.inMenu ? atLogin + " Nothing is installed: velmo runs from its folder."
        : "velmo isn't in the app menu or your login items. It still runs from its folder."

    ActionRow {
        visible: !section.pc.inMenu
        name: "pc-add"
        text: "Add velmo to the App Menu"
        onClicked: section.pc.addToMenu()
    }
    SettingRow {
        visible: section.pc.inMenu
        label: "Open velmo when you sign in"

        Switch {
            objectName: "open-at-login"
            text: "Open velmo when you sign in"
            on: section.pc.opensAtLogin
            onToggled: on => section.pc.setOpensAtLogin(on)
        }
    }
    SettingRow {
        visible: section.pc.inMenu && section.pc.hasTray
        label: "Close button keeps velmo running"

        Switch {
            objectName: "keep-running"
            text: "Close button keeps velmo running"
            on: section.pc.keepsRunning
            onToggled: on => section.pc.setKeepsRunning(on)
        }
    }
    ActionRow {
        visible: section.pc.inMenu
        name: "pc-remove"
        text: "Remove velmo from This PC's App Menu and Login Items"
        onClicked: section.pc.removeFromMenu()
    }

    Component.onCompleted: pc.lookForLoginItem()
}
