#include "app/start/trouble.h"

#include "app/start/failure_box.h"
#include "app/start/instance.h"
#include "app/tests/stage.h"
#include "app/ui/theme.h"

#include <gtest/gtest.h>

#include <cerrno>

namespace velmo {

TEST(Trouble, SaysWhatTheUserCanDo) {
    const auto of_folder = [](int number) { return folder_trouble({"open", "", number}, "/workspace"); };
    const auto of_account = [](const StoreError& error) { return account_trouble(error, "/workspace"); };
    const auto of_key = [&](StoreError::Key::Problem problem) {
        return of_account(StoreError::Key{problem, "no space"});
    };
    const std::pair<Trouble, const char*> cases[] = {
        {of_folder(EROFS), "can't write there"},
        {of_folder(EDQUOT), "is full"},
        {of_folder(EIO), "couldn't use it"},
        {of_account(FileError{"write", "/workspace/velmo.key", ENOSPC}), "is full"},
        {of_account(FileError{"write", "/workspace/velmo.key", EACCES}), "can't write to its folder"},
        {of_account(StoreError::WrongKey{}), "may be damaged"},
        {of_key(StoreError::Key::Problem::KeyringLocked), "unlock the keyring"},
        {of_key(StoreError::Key::Problem::Damaged), "may be damaged"},
        {account_trouble({}, "/workspace"), "may be damaged"},
    };
    for (const auto& [trouble, expected] : cases)
        EXPECT_TRUE(trouble.text.contains(expected)) << qPrintable(trouble.text) << "\n" << expected;
}

TEST(Trouble, HasAWindowThatKeysCanUse) {
    const std::filesystem::path folder = "/sys/velmo";
    TroubleView view(folder_trouble(Instance::acquire(folder).error(), folder));
    Stage stage = Stage::of_window("TroubleWindow", {{"trouble", QVariant::fromValue(&view)}});
    stage.expect_accessible();
    EXPECT_EQ(stage.focus(), "trouble-quit");
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage.picture(dark ? "trouble-dark" : "trouble-light");
    }
    theme().set_dark(false);
}

TEST(FailureBox, NamesTheLogOrWhatIsWrongWithTheGraphics) {
    EXPECT_TRUE(
        failure_text("/data", "x.cpp:1: verification failed: y").endsWith("in velmo's folder (/data)."));
    const auto text = failure_text("/data", "no OpenGL window: no context");
    EXPECT_TRUE(text.endsWith("\n\nDetails: no OpenGL window: no context"));
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        Stage stage = Stage::of_window("FailureBox", {{"text", dark ? failure_text("/data", "") : text}});
        stage.expect_accessible();
        stage.picture(dark ? "failure-dark" : "failure-light");
        stage.hand().press_key(Qt::Key_Return);
        EXPECT_FALSE(stage.window().isVisible());
    }
    theme().set_dark(false);
}

} // namespace velmo
