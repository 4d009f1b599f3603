import QtQuick
import QtQuick.Layouts
import velmo

// A row for one of the user's sticker sets.
ListRow {
    id: row

    required property var item
    required property StickerCollection collection
    // Whether the user is editing the set's title.
    required property bool renaming

    signal menuWanted(point place)
    signal renamed()

    inCard: true
    objectName: "set-" + item.id
    text: item.title + ", " + item.detail
    width: parent ? parent.width : 0
    onClicked: menuWanted(Qt.point(pressX, pressY))
    onMenuRequested: place => menuWanted(place)

    contentItem: RowLayout {
        spacing: 10

        Rectangle {
            implicitWidth: 36
            implicitHeight: 36
            radius: 8
            color: picture.loaded ? "transparent" : Theme.fill

            StickerImage {
                id: picture
                anchors.fill: parent
                whole: true
                pictures: row.collection.pictures
                tile: row.item.tile
            }
        }
        Column {
            Layout.fillWidth: true

            Label {
                visible: !row.renaming
                width: parent.width
                text: row.item.title
            }
            Loader {
                active: row.renaming
                visible: active
                width: parent.width
                sourceComponent: TextField {
                    objectName: "set-title"
                    placeholderText: "Name"
                    text: row.item.title
                    onAccepted: {
                        row.forceActiveFocus(Qt.TabFocusReason);
                        row.collection.renameSet(row.item.id, text);
                        row.renamed();
                    }
                    Keys.onEscapePressed: {
                        row.forceActiveFocus(Qt.TabFocusReason);
                        row.renamed();
                    }
                    Component.onCompleted: {
                        forceActiveFocus(Qt.OtherFocusReason);
                        selectAll();
                    }
                }
            }
            Hint {
                width: parent.width
                text: row.item.detail
                wrap: false
            }
        }
        IconButton {
            objectName: "set-rm-" + row.item.id
            text: "Remove this set"
            symbol: "circle-minus"
            size: 24
            onClicked: row.collection.removeSet(row.item.id)
            Accessible.description: row.item.title
        }
    }
}
