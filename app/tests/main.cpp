#include "app/ui/window.h"
#include "platform/sound/player.h"

#include <QGuiApplication>
#include <QStyleHints>

#include <gmock/gmock.h>

int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    QGuiApplication::styleHints()->setUseHoverEffects(true);
    velmo::prepare_windows();
    velmo::sound_player().play_silently({});
    return RUN_ALL_TESTS();
}
