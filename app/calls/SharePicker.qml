import QtQuick
import QtQuick.Templates as T
import velmo

// Chooses the screen or the window that the others see.
T.Popup {
    id: picker

    required property ScreenShare share
    readonly property int columns: Math.max(1, Math.min(3, Math.max(share.screenCount, share.windowCount)))

    // The list goes with the picker, and so does whoever was clicked in it.
    function choose(source) {
        close();
        share.share(source);
    }

    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    margins: 8
    padding: 4
    focus: true
    closePolicy: T.Popup.CloseOnEscape | T.Popup.CloseOnPressOutside
    onAboutToShow: share.look()
    onClosed: share.forgetSources()

    component Sources: Column {
        id: part

        required property bool windows
        readonly property string title: windows ? "Window" : "Entire Screen"

        visible: (windows ? picker.share.windowCount : picker.share.screenCount) > 0
        spacing: 8

        Label {
            x: 4
            // On Wayland there is a single entry, for screens and windows.
            visible: picker.share.screenCount + picker.share.windowCount > 1
            text: part.title
            color: Theme.textSecondary
            font.pixelSize: Theme.Compact
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
        }
        Flow {
            width: picker.columns * 178 - 6
            spacing: 6

            Repeater {
                model: picker.share.sources

                Clickable {
                    id: source

                    required property var item

                    objectName: "share-src-" + item.id
                    visible: item.window === part.windows
                    text: item.title
                    width: 172
                    padding: 6
                    radius: 10
                    onClicked: picker.choose(item.id)

                    contentItem: Column {
                        spacing: 6

                        Rectangle {
                            width: 160
                            height: 100
                            radius: 6
                            color: Theme.fill
                            border.color: Theme.border

                            Icon {
                                anchors.centerIn: parent
                                name: part.windows ? "app-window" : "monitor"
                                size: 22
                                color: Theme.textFaint
                            }
                            Picture {
                                anchors.fill: parent
                                anchors.margins: 1
                                radius: 5
                                image: source.item.picture
                            }
                        }
                        Label {
                            width: 160
                            text: source.text
                            font.pixelSize: Theme.Compact
                            wrap: true
                            maximumLineCount: 2
                            horizontalAlignment: Text.AlignHCenter
                        }
                    }
                }
            }
        }
    }

    background: FloatingFace {}
    contentItem: ScrollArea {
        objectName: "share-picker-list"
        implicitWidth: list.width
        implicitHeight: Math.min(list.height, 440, (picker.parent?.Window.height ?? 440) - 120)
        contentHeight: list.height

        Column {
            id: list
            padding: 6
            spacing: 8

            Label {
                visible: picker.share.screenCount + picker.share.windowCount === 0
                padding: 4
                text: picker.share.looking ? "Looking for screens and windows…" : "There's nothing to share here."
                color: Theme.textSecondary
                Accessible.role: Accessible.StaticText
            }
            Sources { windows: false }
            Sources { windows: true }
        }
    }
}
