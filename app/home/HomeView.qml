import QtQuick
import velmo

// What the window shows of an open account: the sidebar, and beside it a page or the open chat.
FocusScope {
    id: view

    required property Home home

    focus: true
    Keys.onEscapePressed: event => {
        event.accepted = view.home.page !== Home.NoPage;
        view.home.closePage();
    }

    Loader {
        active: view.home.onboarding !== null
        anchors.fill: parent
        focus: active
        sourceComponent: OnboardingView { onboarding: view.home.onboarding }
    }
    Item {
        visible: view.home.onboarding === null
        anchors.fill: parent

        Sidebar {
            id: sidebar
            home: view.home
            width: 300
            height: parent.height
        }
        Item {
            anchors.fill: parent
            anchors.leftMargin: sidebar.width

            EmptyState {
                visible: view.home.page === Home.NoPage && view.home.chat === ""
                anchors.centerIn: parent
                width: 300
                symbol: "messages-square"
                title: "No chat selected"
                hint: "Pick a chat, or add a contact to start one."
                iconSize: 44
            }
            ChatPane {
                id: pane
                home: view.home
                visible: view.home.visibleChat !== ""
                anchors.fill: parent
            }
            PageLoader {
                home: view.home
                anchors.fill: parent
            }
        }
    }
}
