import QtQuick
import velmo

// The account server that velmo uses from its next start.
Section {
    id: section

    required property ThisPc pc

    heading: "Server"
    footnote: pc.serverHint

    SettingRow {
        label: "Host"

        TextField {
            objectName: "server-host"
            width: 220
            placeholderText: section.pc.usualServerHost
            text: section.pc.serverHost
            Accessible.name: "Host of the account server"
            onAccepted: {
                section.pc.setServerHost(text);
                text = section.pc.serverHost;
            }
        }
    }
    Component.onCompleted: pc.forgetServerHint()
}
