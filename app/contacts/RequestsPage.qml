import QtQuick
import QtQuick.Layouts
import velmo

// Lists the requests that wait for the user's answer, and those that the user has sent.
ListPage {
    id: page
    objectName: "requests-page"

    required property Home home

    title: "Requests"
    buttons: TextButton {
        objectName: "requests-done"
        text: "Done"
        onClicked: page.home.closePage()
    }
    model: people.rows
    delegate: CardRow {
        id: row

        // Whether the request waits for the user's answer.
        readonly property bool asks: item.request || item.invitation

        SectionRow {
            width: parent.width
            contentItem: RowLayout {
                spacing: 12

                Avatar {
                    identity: row.item.account
                    name: row.item.name
                    size: 40
                    Layout.alignment: Qt.AlignTop
                }
                ColumnLayout {
                    spacing: row.asks ? 10 : 6

                    PersonLines {
                        item: row.item
                        edit: alias
                        onEdited: nameButton.forceActiveFocus(Qt.TabFocusReason)
                        nameWeight: Font.DemiBold
                        wrap: true
                        spacing: 2
                    }
                    RowLayout {
                        visible: row.asks
                        spacing: 10

                        Button {
                            objectName: (row.item.invitation ? "join-" : "accept-") + row.item.account
                            text: row.item.invitation ? "Join" : "Accept"
                            small: true
                            primary: true
                            focus: row.asks
                            focusPolicy: row.tabFocus
                            onClicked: {
                                if (row.item.invitation)
                                    actions.join(row.item.account);
                                else
                                    actions.accept(row.item.account);
                            }
                            Accessible.description: row.item.name
                        }
                        Button {
                            objectName: (row.item.invitation ? "gdecline-" : "decline-") + row.item.account
                            text: "Decline"
                            small: true
                            focusPolicy: row.tabFocus
                            onClicked: {
                                if (row.item.invitation)
                                    actions.declineInvitation(row.item.account);
                                else
                                    actions.decline(row.item.account);
                            }
                            Accessible.description: row.item.name
                        }
                    }
                    RowLayout {
                        visible: !row.asks
                        spacing: 8

                        Button {
                            id: nameButton
                            objectName: "name-" + row.item.account
                            text: row.item.named ? "Rename…" : "Name…"
                            small: true
                            focus: !row.asks
                            focusPolicy: row.tabFocus
                            onClicked: {
                                row.ListView.view.currentIndex = row.index;
                                alias.begin(row.item.account);
                            }
                            Accessible.description: row.item.name
                        }
                        Button {
                            objectName: "cancel-" + row.item.account
                            text: "Cancel Request"
                            small: true
                            focusPolicy: row.tabFocus
                            onClicked: actions.cancel(row.item.account)
                            Accessible.description: row.item.name
                        }
                    }
                }
                TextButton {
                    objectName: (row.item.invitation ? "gblock-" : "block-") + row.item.account
                    visible: row.asks
                    text: "Block"
                    textColor: Theme.red
                    focusPolicy: row.tabFocus
                    onClicked: {
                        if (row.item.invitation)
                            actions.blockInviter(row.item.inviter, row.item.account);
                        else
                            actions.block(row.item.account);
                    }
                    Accessible.description: row.item.name
                    Layout.alignment: Qt.AlignTop
                }
            }
        }
    }

    EmptyState {
        width: parent.width
        topPadding: 40
        symbol: "inbox"
        title: "No requests"
        hint: "People who open your link, groups from people who aren't your contacts, and people you've asked wait here."
    }

    readonly property People people: People {
        id: people
        app: page.home.app
        who: People.Waiting
    }
    readonly property PeopleActions actions: PeopleActions {
        id: actions
        home: page.home
    }
    readonly property AliasEdit alias: AliasEdit {
        id: alias
        actions: page.actions
    }
}
