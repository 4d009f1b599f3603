#include "app/ui/window.h"
#include "platform/tests/desktop_session.h"

#include <QGuiApplication>

#include <gmock/gmock.h>

int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    if (GTEST_FLAG_GET(list_tests))
        return RUN_ALL_TESTS();
    velmo::use_private_session_bus();
    const velmo::TestScreen screen;
    const QGuiApplication application(argc, argv);
    QGuiApplication::setQuitOnLastWindowClosed(false);
    velmo::prepare_windows();
    return RUN_ALL_TESTS();
}
