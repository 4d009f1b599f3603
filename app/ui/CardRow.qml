import QtQuick
import velmo

// A row of a long list that looks as the rows of a Section do; it holds a SectionRow or a ListRow. Its item says where
// it stands: `startsCard` and `endsCard`, the `heading` over the card and the `footnote` under it.
FocusScope {
    id: row

    required property var item
    required property int index
    default property alias content: holder.data
    // The `focusPolicy` of the buttons in it. One that goes while it has the keyboard keeps it to the end.
    readonly property int tabFocus: ListView.isCurrentItem || activeFocus ? Qt.TabFocus : Qt.NoFocus

    width: ListView.view.width
    implicitHeight: note.y + (note.visible ? note.height : 0) + (item.endsCard ? Theme.SectionGap : 0)

    Label {
        id: title
        x: card.x + 10
        width: card.width - 20
        visible: text !== ""
        text: row.item.heading
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
        Accessible.role: Accessible.Heading
    }
    // The part of the card behind this row: the card's round ends lie above the first row's part and below the last's.
    Item {
        id: card
        x: (row.width - width) / 2
        y: title.visible ? title.height + 6 : 0
        width: Math.min(row.width - 2 * Theme.PagePadding, Theme.ColumnWidth)
        height: holder.y + holder.height + (row.item.endsCard ? 1 : 0)
        clip: true

        Rectangle {
            y: row.item.startsCard ? 0 : -Theme.CardRadius
            width: parent.width
            height: parent.height - y + (row.item.endsCard ? 0 : Theme.CardRadius)
            radius: Theme.CardRadius
            color: Theme.card
            border.color: Theme.border
        }
        Column {
            id: holder
            x: 1
            y: 1
            width: parent.width - 2
        }
        Divider {
            visible: !row.item.startsCard
            width: parent.width
        }
    }
    Hint {
        id: note
        x: title.x
        y: card.y + card.height + (visible ? 6 : 0)
        width: title.width
        visible: text !== ""
        text: row.item.footnote
    }
}
