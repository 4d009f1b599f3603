import QtQuick
import velmo

// A row of a long list that looks like a row of a Section. It holds a SectionRow or a ListRow. `item` describes its
// place in the card: `startsCard` and `endsCard`, the `heading` above the card and the `footnote` below it.
FocusScope {
    id: row

    required property var item
    required property int index
    default property alias content: holder.data
    // The `focusPolicy` for the buttons in this row. A row that is removed while it has the focus keeps it until it is
    // gone.
    readonly property int tabFocus: ListView.isCurrentItem || activeFocus ? Qt.TabFocus : Qt.NoFocus

    width: ListView.view.width
    implicitHeight: hint.y + (hint.visible ? hint.height : 0) + (item.endsCard ? Theme.SectionGap : 0)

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
    // The part of the card behind this row. Between the first and the last row, the card's rounded corners lie outside
    // of it and are cut off.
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
        id: hint
        x: title.x
        y: card.y + card.height + (visible ? 6 : 0)
        width: title.width
        visible: text !== ""
        text: row.item.footnote
    }
}
