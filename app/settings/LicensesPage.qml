import QtQuick
import QtQuick.Templates as T
import velmo

// The license notices of everything velmo is built from.
Rectangle {
    id: page
    objectName: "licenses-page"

    required property Home home

    color: Theme.page

    PageHeader {
        id: header
        width: parent.width
        title: "Open Source Licenses"

        TextButton {
            objectName: "licenses-done"
            text: "Done"
            onClicked: page.home.openPage(Home.Settings)
        }
    }
    ListView {
        id: list

        // The list only estimates the heights of paragraphs that are out of view, so its end moves when they load.
        // While this is set, the list stays at the end.
        property bool showsEnd: false
        onContentHeightChanged: if (showsEnd) positionViewAtEnd()

        // Stops at both ends of the text.
        function scrollBy(distance) { wheel.scrollTo(contentY + distance); }

        objectName: "licenses"
        anchors.fill: parent
        anchors.topMargin: header.height
        model: notices.paragraphs
        clip: true
        focus: true
        activeFocusOnTab: true
        interactive: false
        cacheBuffer: 800
        keyNavigationEnabled: false
        T.ScrollBar.vertical: ScrollBar {}
        Accessible.role: Accessible.List
        Accessible.name: header.title
        Keys.onPressed: event => {
            event.accepted = true;
            showsEnd = event.key === Qt.Key_End;
            if (event.key === Qt.Key_Up)
                scrollBy(-60);
            else if (event.key === Qt.Key_Down)
                scrollBy(60);
            else if (event.key === Qt.Key_PageUp)
                scrollBy(-0.9 * height);
            else if (event.key === Qt.Key_PageDown)
                scrollBy(0.9 * height);
            else if (event.key === Qt.Key_Home)
                positionViewAtBeginning();
            else if (event.key === Qt.Key_End)
                positionViewAtEnd();
            else
                event.accepted = false;
        }

        WheelScroll {
            id: wheel
            view: list
        }
        delegate: Code {
            required property string modelData

            x: 24
            width: list.width - 48
            topPadding: 5
            bottomPadding: 5
            text: modelData
            wrap: true
            color: /^(License:|=====)/.test(modelData) ? Theme.text : Theme.textSecondary
            font.pixelSize: Theme.Compact
            lineHeight: 17
            lineHeightMode: Text.FixedHeight
        }
    }
    readonly property Notices notices: Notices {
        id: notices
    }
}
