#include "core/hash.h"
#include "messenger/tests/files_test.h"
#include "messenger/tests/storm.h"

#include <fstream>

/// Two people send each other files while their computers and the server keep failing. After the storm, each
/// file that was read must have arrived complete and exactly once, without anybody asking for it.
namespace velmo {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::IsEmpty;

constexpr std::size_t most_files = 40;

TEST(FileStormPlayer, DISABLED_SendsFiles) {
    play([](Messenger& messenger, const std::string& chat, Dice& dice) {
        if (views::messages_with_files(messenger, chat, most_files).value().size() == most_files)
            return;
        constexpr std::array sizes{0, 1, 2048, 2049, 300'000, 3'000'000};
        attempt(operations::send_file(
            messenger, chat, {.content = FileTools::content_of(dice.one_of(sizes)), .name = writing_time()}));
        std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(200)));
    });
}

/// Chooses files and quits soon afterwards, again and again. What the messenger has accepted is noted in the
/// folder "accepted".
TEST(FileStormPlayer, DISABLED_QuitsWhileItSends) {
    constexpr int most_chosen = 25;
    constexpr std::array sizes{0, 1, 2048, 300'000, 2'000'000, 8'000'000};
    const std::filesystem::path folder = environment("VELMO_STORM_FOLDER");
    Dice dice(std::stoull(environment("VELMO_STORM_SEED")));
    for (;;) {
        const auto messenger = start_player();
        for (int left = dice.below(most_chosen); left > 0; --left) {
            const auto name = writing_time();
            const auto content = FileTools::content_of(dice.one_of(sizes) + dice.below(1000));
            ASSERT_TRUE(files::replace(folder / "chosen" / name, content));
            operations::send_file(*messenger, environment("VELMO_STORM_CHAT"),
                                  {.content = folder / "chosen" / name})
                .then([path = folder / "accepted" / name](const Result<std::string>& message) {
                    if (message)
                        std::ofstream(path).put('.');
                });
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(500)));
    }
}

struct FileStormTest : FilesTest {
    /// The digests of an account's own files that were read, or of those that it received.
    static std::vector<std::string> files_of(const User& user, bool own, std::string_view states) {
        return user.find<std::string>(fmt::format("SELECT file.id || ' ' || sha256 FROM file "
                                                  "JOIN message ON message.id = msg WHERE (author = '') = ? "
                                                  "AND state IN ({}) AND sha256 <> '' ORDER BY 1",
                                                  states),
                                      own);
    }
    static bool has_all(const User& user, const User& sender) {
        return files_of(user, false, "'saved'") == files_of(sender, true, "'complete', 'uploading'");
    }
    /// Every saved file must equal what its sender read, and nothing else may be in the folders.
    static void expect_order(const User& user) {
        std::size_t files = 0;
        for (const auto& id : user.find<std::string>("SELECT id FROM file WHERE state = 'saved'")) {
            EXPECT_EQ(b64url(sha256(saved(user, id))), views::file(user, id)->file.sha256);
            ++files;
        }
        std::size_t on_drive = 0;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(user.folder() / "Downloads"))
            on_drive += entry.is_regular_file();
        EXPECT_EQ(on_drive, files);
        EXPECT_TRUE(eventually([&] {
            return user
                .find<std::string>("SELECT DISTINCT file FROM fileBlock WHERE file NOT IN "
                                   "(SELECT id FROM file WHERE state = 'complete')")
                .empty();
        }));
    }
};

TEST_F(FileStormTest, EveryFileArrivesWholeAndOnce) {
    const auto [seed, seconds] = storm_settings();
    server->hooks().set_limit("offline_per_day", 1'000'000);
    for (auto* user : {&ada, &ben}) {
        ASSERT_TRUE(operations::set_downloads_folder(*user, user->folder() / "Downloads").wait());
        user->close();
    }
    {
        Dice dice(seed);
        Player ada_plays(ada, server->url(), chat, "FileStormPlayer.*SendsFiles");
        Player ben_plays(ben, server->url(), chat, "FileStormPlayer.*SendsFiles");
        ada_plays.start(dice.below(1'000'000));
        ben_plays.start(dice.below(1'000'000));
        for (const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
             std::chrono::steady_clock::now() < end;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(800)));
            make_trouble(*server, dice, {&ada_plays, &ben_plays});
        }
    }
    end_trouble(*server);

    for (auto* user : {&ada, &ben}) {
        user->open();
        start(*user);
    }
    const auto patience = std::chrono::steady_clock::now() + 120s;
    while (!(has_all(ada, ben) && has_all(ben, ada)) && std::chrono::steady_clock::now() < patience) {
        for (const auto* user : {&ada, &ben}) // messages that the server rejected wait for the user to retry
            for (const auto& message :
                 user->find<std::string>("SELECT id FROM message WHERE status = 'failed'"))
                attempt(operations::retry_message(*user, message));
        std::this_thread::sleep_for(100ms);
    }
    EXPECT_EQ(files_of(ada, false, "'saved'"), files_of(ben, true, "'complete'"));
    EXPECT_EQ(files_of(ben, false, "'saved'"), files_of(ada, true, "'complete'"));
    EXPECT_GT(files_of(ada, true, "'complete'").size() + files_of(ben, true, "'complete'").size(), 5);
    expect_order(ada);
    expect_order(ben);
}

TEST_F(FileStormTest, NoneIsLostWhenItsSenderQuitsOrDies) {
    const auto [seed, seconds] = storm_settings();
    Dice dice(seed);
    server->hooks().set_limit("offline_per_day", 1'000'000);
    for (const auto* name : {"chosen", "accepted"})
        std::filesystem::create_directory(ada.folder() / name);
    start(ben);
    ada.close();
    {
        Player ada_plays(ada, server->url(), chat, "FileStormPlayer.*QuitsWhileItSends");
        for (const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
             std::chrono::steady_clock::now() < end; ada_plays.kill()) {
            ada_plays.start(dice.below(1'000'000));
            std::this_thread::sleep_for(std::chrono::milliseconds(100 + dice.below(3000)));
        }
    }

    ada.open();
    start(ada);
    const auto sent = [&] {
        return ada.find<std::string>("SELECT file.name FROM file JOIN message ON message.id = msg");
    };
    const auto have_arrived = [&] {
        return ada.find<int>("SELECT 1 FROM file WHERE state <> 'complete' LIMIT 1").empty() &&
               ben.find<std::string>("SELECT id FROM file WHERE state = 'saved'").size() == sent().size();
    };
    // Ben asks less and less often for a file whose sender was gone each time.
    EXPECT_TRUE(eventually(have_arrived) || eventually(have_arrived) || eventually(have_arrived));
    EXPECT_THAT(ada.find<std::string>("SELECT error FROM message WHERE error IS NOT NULL"), IsEmpty());
    std::size_t accepted = 0;
    for (const auto& entry : std::filesystem::directory_iterator(ada.folder() / "accepted")) {
        EXPECT_THAT(sent(), Contains(entry.path().filename().native()));
        ++accepted;
    }
    EXPECT_GT(accepted, 5);
    for (const auto& id : ben.find<std::string>("SELECT id FROM file")) {
        const auto name = views::file(ben, id)->file.name;
        EXPECT_EQ(saved(ben, id), files::read(ada.folder() / "chosen" / name).value()) << name;
    }
}

} // namespace
} // namespace velmo
