import QtQuick
import velmo

// The list of settings, from the user's photo to deleting the account.
Page {
    id: page
    objectName: "settings-page"

    required property Home home
    readonly property AppModel app: home.app

    // `mode` is a `PinForm.Mode`.
    signal formWanted(int mode)

    function say(text) { notice.text = text; }

    title: "Settings"
    buttons: TextButton {
        objectName: "settings-done"
        text: "Done"
        onClicked: {
            profile.save();
            page.home.closePage();
        }
    }

    ProfileSection {
        id: profile
        home: page.home
        account: account
    }
    StatusSection {
        app: page.app
    }
    NotificationsSection {
        visible: !page.app.secret
        account: account
    }
    SecuritySection {
        lock: page.home.lock
        pc: page.home.pc
        onFormWanted: mode => page.formWanted(mode)
    }
    ThisPcSection {
        pc: page.home.pc
    }
    StickersSection {
        home: page.home
        onStickersWanted: {
            profile.save();
            page.home.openPage(Home.Stickers);
        }
    }
    ContactsSection {
        account: account
        onContactsWanted: {
            profile.save();
            page.home.openPage(Home.Contacts);
        }
    }
    StorageSection {
        visible: !page.app.secret
        home: page.home
        onFailed: page.say("Couldn't change that.")
    }
    AccountSection {
        app: page.app
        account: account
    }
    ServerSection {
        pc: page.home.pc
    }
    AboutSection {
        home: page.home
    }
    LockSection {
        lock: page.home.lock
    }
    footer: Hint {
        id: notice
        objectName: "settings-notice"
        x: 10
        width: parent.width - 20
        topPadding: 10
        bottomPadding: 10
        visible: text !== ""
        font.pixelSize: Theme.Compact
        Accessible.role: Accessible.AlertMessage
    }

    Connections {
        target: page.home.pc
        function onNoticed(text) { page.say(text); }
    }
    Connections {
        target: page.home.lock
        function onNoticed(text) { page.say(text); }
    }
    readonly property OwnAccount account: OwnAccount {
        id: account
        app: page.app
        onNoticeChanged: page.say(account.notice)
    }
}
