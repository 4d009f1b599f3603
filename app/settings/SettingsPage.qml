import QtQuick
import velmo

// The settings, or the one form that takes their place.
FocusScope {
    id: page
    objectName: "settings-forms"

    required property Home home
    // What had the keyboard before the form.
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

    // For a change to the lock: a PinForm.Mode. Two of them erase the secret account, so not while it is open.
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
