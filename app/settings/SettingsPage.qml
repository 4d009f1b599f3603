import QtQuick
import velmo

// The settings, or a PIN form in their place.
FocusScope {
    id: page
    objectName: "settings-forms"

    required property Home home
    // The item that had the keyboard focus before the form opened, and gets it back afterwards.
    property Item opener

    SettingsSections {
        id: sections
        home: page.home
        visible: !form.active
        anchors.fill: parent
        onFormWanted: mode => page.openForm(mode)
    }
    Loader {
        id: form
        active: false
        anchors.fill: parent
        focus: active
    }
    Connections {
        target: form.item
        function onClosed(said) {
            form.active = false;
            if (page.opener?.visible)
                page.opener.forceActiveFocus(Qt.TabFocusReason);
            if (said !== "")
                sections.say(said);
        }
    }

    // Opens the form for a change to the lock; `mode` is a `PinForm.Mode`. Two of the modes erase the secret account,
    // so they are refused while it is open.
    function openForm(mode) {
        if (home.lock.secretOpen && (mode === PinForm.TurnOff || mode === PinForm.Secret)) {
            sections.say("Open velmo with your main PIN to " + (mode === PinForm.Secret ? "replace it" : "turn it off"));
            return;
        }
        opener = Window.activeFocusItem;
        form.active = true;
        form.setSource("PinFormView.qml", { lock: home.lock, mode: mode });
    }
}
