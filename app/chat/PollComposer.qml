import QtQuick
import QtQuick.Layouts
import velmo

// Covers the chat while the user writes a poll.
Rectangle {
    id: composer
    objectName: "poll-composer"

    required property PollForm form

    signal cancelled()

    function goTo(place) {
        if (place < options.count)
            options.itemAt(place).takeFocus();
    }

    color: Qt.rgba(0, 0, 0, 0.22)
    Keys.onEscapePressed: cancelled()

    MouseArea {
        anchors.fill: parent
        onPressed: composer.cancelled()
        // Keeps the chat below from scrolling.
        onWheel: {}
    }
    FloatingFace {
        id: card
        objectName: "poll-card"
        anchors.centerIn: parent
        width: Math.min(440, parent.width - 40)
        height: Math.min(640, parent.height - 40, title.height + content.implicitHeight + footer.height)
        radius: 16
        color: Theme.page

        MouseArea {
            anchors.fill: parent
            onWheel: {}
        }
        Label {
            id: title
            x: 20
            width: parent.width - 40
            topPadding: 16
            bottomPadding: 4
            text: "New Poll"
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
        }
        ScrollArea {
            id: area
            objectName: "poll-body"
            y: title.height
            width: parent.width
            height: parent.height - title.height - footer.height
            contentHeight: content.implicitHeight

            Column {
                id: content
                x: 20
                width: area.width - 40
                topPadding: 10
                bottomPadding: 10
                spacing: 18

                Section {
                    heading: "Question"

                    SectionRow {
                        contentItem: TextField {
                            objectName: "poll-question"
                            placeholderText: "Ask a question"
                            onDisplayTextChanged: composer.form.question = displayText
                            onAccepted: composer.goTo(0)
                            Component.onCompleted: forceActiveFocus()
                        }
                    }
                }
                Section {
                    heading: "Options"

                    Repeater {
                        id: options
                        model: composer.form.options
                        delegate: SectionRow {
                            id: row

                            required property var item
                            required property int index

                            function takeFocus() { field.forceActiveFocus(Qt.TabFocusReason); }

                            contentItem: RowLayout {
                                spacing: 8

                                TextField {
                                    id: field
                                    objectName: "poll-option-" + row.index
                                    placeholderText: row.item.placeholder
                                    onDisplayTextChanged: composer.form.setOption(row.index, displayText)
                                    onAccepted: composer.goTo(row.index + 1)
                                    // Skips the remove button, which the next space would press.
                                    Keys.onTabPressed: remove.nextItemInFocusChain().forceActiveFocus(Qt.TabFocusReason)
                                    Layout.fillWidth: true
                                }
                                IconButton {
                                    id: remove
                                    objectName: "remove-option-" + row.index
                                    visible: row.item.canRemove
                                    text: "Remove this option"
                                    symbol: "circle-minus"
                                    size: 24
                                    iconSize: 16
                                    iconColor: Theme.red
                                    onClicked: composer.form.removeOption(row.index)
                                    Accessible.description: row.item.text
                                }
                            }
                        }
                    }
                }
                Section {
                    SettingRow {
                        label: "Allow multiple answers"

                        Switch {
                            objectName: "poll-multi"
                            text: "Allow multiple answers"
                            on: composer.form.several
                            onToggled: on => composer.form.several = on
                        }
                    }
                }
            }
        }
        RowLayout {
            id: footer
            x: 20
            y: parent.height - height
            width: parent.width - 40
            height: 58
            spacing: 10

            Hint {
                objectName: "poll-advice"
                text: composer.form.failure || composer.form.advice
                color: composer.form.failure !== "" ? Theme.redText : Theme.textSecondary
                Accessible.role: Accessible.AlertMessage
                Layout.fillWidth: true
            }
            Button {
                objectName: "poll-cancel"
                text: "Cancel"
                onClicked: composer.cancelled()
            }
            Button {
                objectName: "poll-send"
                text: "Send Poll"
                primary: true
                enabled: composer.form.canSend
                onClicked: composer.form.send()
            }
        }
    }
}
