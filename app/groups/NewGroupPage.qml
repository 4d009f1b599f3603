import QtQuick
import QtQuick.Layouts
import velmo

// Creates a group: its name, its members, and what people who join later can see.
ListPage {
    id: page
    objectName: "new-group-page"

    required property Home home
    readonly property string rule: "Up to 50 people. You own the group: you, and admins you choose, add and remove people."

    // Qt's focus order has the items below a list before those above it, and the rows last.
    function leaveForward() {
        let next = list.footerItem.lastStop;
        for (let around = list; around; ) {
            next = next.nextItemInFocusChain(true);
            for (around = next; around && around !== list; around = around.parent) {}
        }
        next.forceActiveFocus(Qt.TabFocusReason);
    }

    title: "New Group"
    besideTitle: TextButton {
        id: cancel
        objectName: "group-cancel"
        text: "Cancel"
        onClicked: page.home.closePage()
    }
    buttons: TextButton {
        id: create
        objectName: "group-create"
        text: "Create"
        font.weight: Font.DemiBold
        enabled: group.canCreate
        onClicked: group.create()
    }
    model: people.rows
    list.header: Column {
        x: Math.max(Theme.PagePadding, (ListView.view.width - Theme.ColumnWidth) / 2)
        width: ListView.view.width - 2 * x
        bottomPadding: Theme.SectionGap
        spacing: Theme.SectionGap

        Section {
            heading: "Group name"

            SectionRow {
                contentItem: TextField {
                    objectName: "group-name"
                    placeholderText: "Group name"
                    onDisplayTextChanged: group.title = displayText
                    onAccepted: group.create()
                    KeyNavigation.backtab: create.enabled ? create : cancel
                    // Delayed, because the list first moves the keyboard focus to its first row.
                    Component.onCompleted: Qt.callLater(forceActiveFocus)
                }
            }
        }
        Section {
            visible: page.list.count === 0
            heading: "Members"
            footnote: page.rule

            SectionRow {
                contentItem: Label {
                    text: "Add contacts first."
                    color: Theme.textSecondary
                }
            }
        }
    }
    list.footer: Column {
        readonly property Item lastStop: history

        x: Math.max(Theme.PagePadding, (ListView.view.width - Theme.ColumnWidth) / 2)
        width: ListView.view.width - 2 * x
        bottomPadding: Theme.PagePadding
        spacing: Theme.SectionGap

        Section {
            footnote: "Someone added later catches up on the group's messages and files from the members who are online. "
                + "Change it any time in the group's Info."

            SettingRow {
                label: "New members see earlier messages"

                Switch {
                    id: history
                    objectName: "history"
                    text: "New members see earlier messages"
                    on: group.history
                    onToggled: on => group.history = on
                    Keys.onTabPressed: page.leaveForward()
                    KeyNavigation.backtab: page.list.currentItem
                }
            }
        }
        Hint {
            objectName: "group-failure"
            x: 10
            width: parent.width - 20
            visible: text !== ""
            text: group.failure
            color: Theme.redText
            Accessible.role: Accessible.AlertMessage
        }
    }
    delegate: CardRow {
        id: row

        readonly property bool chosen: group.members.accounts.includes(item.account)

        ListRow {
            objectName: "member-" + row.item.account
            width: parent.width
            inCard: true
            text: row.item.name
            focus: true
            focusPolicy: row.tabFocus
            onClicked: group.members.toggle(row.item.account)
            KeyNavigation.tab: page.list.footerItem.lastStop
            checkable: true
            isOn: row.chosen

            contentItem: RowLayout {
                spacing: 10

                Avatar {
                    identity: row.item.account
                    name: row.item.name
                    size: 28
                }
                Label {
                    text: row.item.name
                    Layout.fillWidth: true
                }
                Rectangle {
                    implicitWidth: 36
                    implicitHeight: 22
                    radius: 11
                    color: row.chosen ? Theme.accent : Theme.textFaint

                    SwitchKnob {
                        anchors.fill: parent
                        on: row.chosen
                        glides: true
                    }
                }
            }
        }
    }

    readonly property People people: People {
        id: people
        app: page.home.app
        who: People.Contacts
        heading: "Members"
        footnote: page.rule
        onGone: account => group.members.drop(account)
    }
    readonly property NewGroup group: NewGroup {
        id: group
        home: page.home
    }
}
