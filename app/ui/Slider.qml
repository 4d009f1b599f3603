import QtQuick
import QtQuick.Templates as T
import velmo

// Selects a value from a range. It follows `current` except while the user moves it: store the value that `movedTo`
// emits.
T.Slider {
    id: control

    // What the slider sets, for screen readers.
    required property string label
    required property real current
    property color trackColor: Theme.fill
    property color fillColor: Theme.accent
    // The slider snaps to this value when it is dragged closer to it than `pull`.
    property real home: NaN
    property real pull: 0

    // Whether the user moves it by keyboard. It doesn't snap then, or the arrow keys couldn't get past `home`.
    property bool byKey: false

    signal movedTo(real value)

    function follow() {
        if (!pressed && Math.abs(value - current) > 0.001)
            value = current;
    }

    implicitWidth: 160
    implicitHeight: 18
    Accessible.name: label
    Component.onCompleted: value = current
    onCurrentChanged: follow()
    Keys.onPressed: event => {
        byKey = true;
        event.accepted = false;
    }
    Keys.onReleased: event => {
        byKey = false;
        event.accepted = false;
    }
    onMoved: {
        if (!byKey && Math.abs(value - home) < pull)
            value = home;
        movedTo(value);
    }

    background: Rectangle {
        x: handle.width / 2
        y: (control.height - height) / 2
        width: control.width - handle.width
        height: 4
        radius: 2
        color: control.trackColor

        readonly property Item handle: control.handle

        Rectangle {
            width: control.visualPosition * parent.width
            height: parent.height
            radius: 2
            color: control.fillColor
        }
    }
    handle: Rectangle {
        x: control.visualPosition * (control.width - width)
        y: (control.height - height) / 2
        width: 14
        height: 14
        radius: 7
        color: "white"
        border.color: Theme.border

        FocusRing {
            anchors.fill: parent
            anchors.margins: -3
            radius: 10
            visible: control.visualFocus
        }
    }
}
