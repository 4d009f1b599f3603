import QtQuick
import QtQuick.Layouts
import velmo

// Lists the members of a group and what the user can do with each of them. Tab stops at the list once, and the arrow
// keys move within it.
Section {
    id: section

    required property Group group
    signal addingWanted()
    signal adminWanted(string account, bool admin)
    signal removalWanted(string account, string name)

    // Skips members without a menu.
    function goTo(row, step) {
        for (let next = row + step; next >= 0 && next < members.count; next += step) {
            if (members.itemAtIndex(next).hasMenu)
                return members.goTo(next);
        }
    }

    heading: `${group.count} member${group.count === 1 ? "" : "s"} · ${group.onlineCount} online`
    footnote: group.room === 0 ? "A group has up to 50 people." : ""

    ListRow {
        objectName: "add-members"
        visible: section.group.canManage
        width: parent.width
        inCard: true
        enabled: section.group.room > 0
        text: "Add Members"
        onClicked: section.addingWanted()

        contentItem: Row {
            spacing: 8

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: "user-plus"
                size: 15
                color: section.group.room > 0 ? Theme.accent : Theme.textFaint
            }
            Label {
                text: "Add Members"
                color: section.group.room > 0 ? Theme.accent : Theme.textFaint
            }
        }
    }
    RowsView {
        id: members

        // The row where Tab stops: the current one, or the first with a menu until the user has moved.
        readonly property int stop: {
            let first = -1;
            for (let row = count - 1; row >= 0; --row) {
                if (!itemAtIndex(row)?.hasMenu)
                    continue;
                if (row === currentIndex)
                    return row;
                first = row;
            }
            return first;
        }

        width: parent.width
        height: contentHeight
        cacheBuffer: 10000
        model: people.rows
        delegate: FocusScope {
            id: row

            required property var item
            required property int index
            readonly property bool hasMenu: item.canChangeRole || item.canRemove

            width: members.width
            implicitHeight: line.implicitHeight

            SectionRow {
                id: line
                width: parent.width
                contentItem: RowLayout {
                    spacing: 10

                    PersonAvatar {
                        identity: row.item.account
                        name: row.item.name
                        size: 32
                        presence: row.item.presence
                        ring: Theme.card
                    }
                    ColumnLayout {
                        spacing: 0

                        RowLayout {
                            spacing: 10

                            Label {
                                text: row.item.shownName
                                Accessible.role: Accessible.StaticText
                                Layout.fillWidth: true
                                Layout.maximumWidth: Math.ceil(implicitWidth)
                            }
                            Pill {
                                visible: row.item.role !== ""
                                implicitWidth: badge.implicitWidth + 12
                                implicitHeight: badge.implicitHeight + 2
                                color: row.item.isOwner ? Qt.alpha(Theme.accent, 0.2) : Theme.fill

                                Label {
                                    id: badge
                                    anchors.centerIn: parent
                                    text: row.item.role
                                    font.pixelSize: Theme.Tiny
                                    font.weight: Font.DemiBold
                                    Accessible.role: Accessible.StaticText
                                }
                            }
                            Item {
                                Layout.fillWidth: true
                            }
                        }
                        Hint {
                            visible: text !== ""
                            text: row.item.line
                            wrap: false
                            Layout.fillWidth: true
                        }
                    }
                    IconButton {
                        id: more
                        objectName: "member-menu-" + row.item.account
                        visible: row.hasMenu
                        text: "More"
                        symbol: "ellipsis"
                        size: 24
                        iconSize: 14
                        focus: true
                        focusPolicy: row.activeFocus || row.index === members.stop ? Qt.TabFocus : Qt.NoFocus
                        onClicked: {
                            members.currentIndex = row.index;
                            menu.member = row.item;
                            menu.popup(more, 0, more.height + 4);
                        }
                        Keys.onUpPressed: section.goTo(row.index, -1)
                        Keys.onDownPressed: section.goTo(row.index, 1)
                        Accessible.description: row.item.name
                    }
                }
            }
            Divider {
                visible: row.index > 0 || section.group.canManage
                width: parent.width
            }
        }
    }

    readonly property GroupMembers people: GroupMembers {
        id: people
        group: section.group
    }
    Menu {
        id: menu

        // The member as shown when the menu opened.
        property var member

        MenuItem {
            objectName: "member-admin"
            visible: menu.member?.canChangeRole ?? false
            text: menu.member?.isAdmin ? "Remove as Admin" : "Make Admin"
            onTriggered: section.adminWanted(menu.member.account, !menu.member.isAdmin)
        }
        MenuItem {
            objectName: "member-remove"
            text: "Remove from Group"
            destructive: true
            onTriggered: section.removalWanted(menu.member.account, menu.member.name)
        }
    }
}
