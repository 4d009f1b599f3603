import QtQuick
import velmo

// The form for changing the lock, shown in place of the settings.
Page {
    id: view

    required property Lock lock
    required property int mode
    readonly property PinForm form: PinForm {
        lock: view.lock
        mode: view.mode
        onDone: said => view.closed(said)
    }
    readonly property bool ready: !form.busy && form.ready

    // `said` is a message for the user, or empty.
    signal closed(string said)

    function save() {
        if (ready)
            form.save();
    }

    objectName: "pin-page"
    title: ["Set PIN", "Change PIN", "Turn Off PIN", "Unlock with Fingerprint", "Secret Account"][mode]
    besideTitle: Button {
        objectName: "pin-cancel"
        text: "Cancel"
        small: true
        onClicked: view.closed("")
    }
    buttons: Button {
        objectName: "pin-save"
        text: ["Save", "Save", "Turn Off", "Turn On", "Create"][view.mode]
        small: true
        primary: true
        destructive: view.mode === PinForm.TurnOff
        enabled: view.ready
        onClicked: view.save()
    }
    Keys.onEscapePressed: closed("")
    Component.onCompleted: mode === PinForm.Set ? pin.takeFocus() : current.takeFocus()

    Section {
        footnote: ["", "",
            "velmo will open without asking for a PIN, and won't lock. Unlocking with your fingerprint turns off, and a "
                + "secret account on this device, if there is one, is erased.",
            "Enter your PIN to turn this on. Your fingerprint then opens your account (only the main one) instead of the PIN.",
            "Choose a PIN for the secret account, different from your PIN. This replaces any existing secret account on "
                + "this device."][view.mode]

        SectionRow {
            visible: view.mode !== PinForm.Set
            contentItem: PinField {
                id: current
                objectName: "pin-current"
                typed: view.form.current
                label: view.mode === PinForm.Secret ? "Your PIN" : "Current PIN"
                onAccepted: view.save()
            }
        }
        SectionRow {
            visible: view.mode !== PinForm.TurnOff && view.mode !== PinForm.Fingerprint
            contentItem: PinField {
                id: pin
                objectName: "pin-new"
                typed: view.form.pin
                label: view.mode === PinForm.Secret ? "The secret account's PIN (6 digits)" : "New PIN (6 digits)"
                placeholder: view.mode === PinForm.Secret ? "Secret account's PIN (6 digits)" : label
                onAccepted: view.save()
            }
        }
        SectionRow {
            visible: view.mode !== PinForm.TurnOff && view.mode !== PinForm.Fingerprint
            contentItem: PinField {
                id: repeated
                objectName: "pin-repeat"
                typed: view.form.repeated
                label: "Repeat new PIN"
                onAccepted: view.save()
            }
        }
    }
    Label {
        objectName: "pin-message"
        x: 10
        width: parent.width - 20
        text: view.form.message !== "" ? view.form.message : view.form.busy ? "…" : ""
        font.pixelSize: Theme.Compact
        wrap: true
        Accessible.role: Accessible.AlertMessage
    }
}
