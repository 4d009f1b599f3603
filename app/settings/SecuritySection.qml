import QtQuick
import velmo

// The PIN, when velmo asks for it, and the secret account with its own PIN.
Section {
    id: section

    required property Lock lock
    required property ThisPc pc

    // `mode` is a `PinForm.Mode`.
    signal formWanted(int mode)

    readonly property var timings: ["When the screen locks", "1 minute after the screen locks", "On restart"]
    readonly property var whenItLocks: [
        "velmo locks when the screen locks or the PC sleeps (never during a call)",
        "velmo locks once the screen has been locked, or the PC asleep, for a minute (never during a call)",
        "velmo asks for the PIN when it opens and when you lock it"
    ]
    readonly property string secretAccount: "The secret account: a second account behind its own PIN, with its own contacts "
        + "and secret chats; to open it, lock the app and enter its PIN."

    heading: "Security"
    footnote: !lock.hasPin ? "With a PIN, velmo asks for it when it opens and when you lock it. " + secretAccount
        : whenItLocks[lock.timing] + (pc.hasTray && pc.keepsRunning ? "; closing its window keeps it running in the tray." : ".")
            + (lock.knowsFingerprint ? " Your fingerprint opens your account only." : "")
            + " " + secretAccount

    ActionRow {
        name: "pin-set"
        text: section.lock.hasPin ? "Change PIN" : "Set PIN"
        onClicked: section.formWanted(section.lock.hasPin ? PinForm.Change : PinForm.Set)
    }
    ActionRow {
        visible: section.lock.hasPin
        name: "pin-off"
        text: "Turn Off PIN"
        textColor: Theme.red
        onClicked: section.formWanted(PinForm.TurnOff)
    }
    SettingRow {
        visible: section.lock.hasPin
        label: "Lock"

        ChoiceButton {
            objectName: "auto-lock"
            text: section.timings[section.lock.timing]
            label: "Lock"
            options: section.timings
            current: section.lock.timing
            onChosen: index => section.lock.setTiming(index)
        }
    }
    SettingRow {
        visible: section.lock.hasPin && section.lock.knowsFingerprint
        label: "Unlock with Fingerprint"

        Switch {
            objectName: "hello"
            text: "Unlock with Fingerprint"
            on: section.lock.hasQuickUnlock
            onToggled: on => on ? section.formWanted(PinForm.Fingerprint) : section.lock.turnOffQuickUnlock()
        }
    }
    ActionRow {
        name: "secret-account"
        text: "Secret Account"
        onClicked: section.lock.hasPin ? section.formWanted(PinForm.Secret) : needsPin.open()
    }

    readonly property ConfirmDialog needsPin: ConfirmDialog {
        id: needsPin
        title: "Set a PIN for your account first."
        message: "The secret account opens with a PIN of its own on the same lock screen."
        confirmText: "Set PIN"
        destructive: false
        onConfirmed: {
            close();
            section.formWanted(PinForm.Set);
        }
    }
    Component.onCompleted: lock.lookForFingerprint()
}
