#include "messenger/calls/reports.h"
#include "messenger/files.h"
#include "messenger/tests/call_test.h"
#include "messenger/transfers/folders.h"
#include "messenger/transfers/transfers.h"

#include <boost/asio/use_future.hpp>

#include <fstream>

namespace velmo {
namespace {

namespace fs = std::filesystem;

struct CallFilesTest : ChatTest {
    const TestDevices devices;
    TemporaryFolder outside;

    void talk() {
        start(ada);
        start(ben);
        ASSERT_TRUE(eventually([&] { return ada->state().presence.is_online(ben.account()); }));
        ben->state().transfers.set_downloads_folder(outside.path() / "downloads");
        ASSERT_TRUE(operations::start_call(ada, chat).wait());
        ASSERT_TRUE(operations::answer_call(ben, ben.expect<events::CallOffered>().call).wait());
        ASSERT_TRUE(eventually([&] { return other_in_call(ben).account && other_in_call(ada).account; }));
    }
    fs::path write(const std::string& name, std::uintmax_t size) const {
        const auto path = outside.path() / name;
        std::ofstream(path) << "content";
        fs::resize_file(path, size);
        return path;
    }
    fs::path kept_in() const { return ben.folder() / "call-files"; }
};

TEST_F(CallFilesTest, GoToTheOthersAndAreKeptByThoseWhoWantThem) {
    ASSERT_TRUE(operations::set_saves_files_of(ben, ada.account(), false).wait());
    talk();
    ASSERT_TRUE(operations::send_call_file(ada, write("notes.txt", 300'000)).wait());
    ASSERT_TRUE(eventually([&] {
        const auto files = views::call_files(ben);
        return files.size() == 1 && files[0].complete;
    }));
    const auto file = views::call_files(ben).at(0);
    EXPECT_EQ(file.name, "notes.txt");
    EXPECT_EQ(file.mime, "text/plain");
    EXPECT_EQ(file.size, 300'000);
    EXPECT_FALSE(file.saved_as);
    EXPECT_EQ(views::call_chat(ben).at(0).file, file.id);
    EXPECT_TRUE(eventually([&] { return views::call_files(ada).at(0).complete; }));
    EXPECT_TRUE(views::call_files(ada).at(0).own);

    const auto saved = operations::save_call_file(ben, file.id).wait().value();
    EXPECT_EQ(saved.filename(), "notes.txt");
    EXPECT_EQ(fs::file_size(saved), 300'000);
    // Saving it again returns the same file.
    EXPECT_EQ(operations::save_call_file(ben, file.id).wait(), saved);
    EXPECT_EQ(operations::save_call_file(ben, "another").wait().error(), MessengerError::NotHere);

    // The next file is saved automatically, another one where the user chooses, and the rest is deleted with
    // the call.
    ASSERT_TRUE(operations::set_saves_files_of(ben, ada.account(), true).wait());
    ASSERT_TRUE(operations::send_call_file(ada, write("more.txt", 10)).wait());
    EXPECT_TRUE(eventually([&] {
        const auto files = views::call_files(ben);
        return files.size() == 2 && files[1].saved_as;
    }));
    ASSERT_TRUE(operations::set_saves_files_of(ben, ada.account(), false).wait());
    ASSERT_TRUE(operations::send_call_file(ada, write("chosen.txt", 10)).wait());
    EXPECT_TRUE(eventually([&] {
        const auto files = views::call_files(ben);
        return files.size() == 3 && files[2].complete;
    }));
    const auto chosen = outside.path() / "elsewhere";
    fs::create_directory(chosen);
    EXPECT_EQ(operations::save_call_file(ben, views::call_files(ben).at(2).id, chosen).wait(),
              chosen / "chosen.txt");
    ASSERT_TRUE(operations::leave_call(ben).wait());
    EXPECT_TRUE(eventually([&] { return !fs::exists(kept_in()) || fs::is_empty(kept_in()); }));
}

TEST_F(CallFilesTest, CantBeReplacedByOthersInTheCall) {
    ASSERT_TRUE(operations::set_saves_files_of(ben, ada.account(), false).wait());
    talk();
    ASSERT_TRUE(operations::send_call_file(ada, write("notes.txt", 10)).wait());
    const auto is_complete = [&] {
        const auto files = views::call_files(ben);
        return files.size() == 1 && files[0].complete;
    };
    ASSERT_TRUE(eventually(is_complete));
    const auto id = views::call_files(ben).at(0).id;
    const auto serial = ben->state().calls->with([](auto& table) { return table.current->serial; });
    const auto take = [&](const rtc::CallReport& report) {
        asio::post(ben->state().calls->reports,
                   asio::use_future([&] { calls::take_report(ben->state(), serial, report); }))
            .get();
    };
    const rtc::CallFile same{.id = id, .kind = {}, .name = "theirs.txt", .mime = {}, .path = {}};
    take(rtc::call_report::FileOffered{"thief", same});
    take(rtc::call_report::FileComplete{"thief", same});
    take(rtc::call_report::FileProgress{"thief", id, 0});
    take(rtc::call_report::FileFailed{"thief", id});
    EXPECT_TRUE(is_complete());
    EXPECT_EQ(views::call_files(ben).at(0).name, "notes.txt");

    // The window shows one line for each id.
    take(rtc::call_report::Chat{"thief", id, "Hi", 1});
    EXPECT_EQ(views::call_chat(ben).size(), 1);

    // The texts kept for each file must not fill the memory either.
    const std::string endless(10'000, 'x');
    take(rtc::call_report::Chat{"thief", endless, "Hi", 1});
    take(rtc::call_report::FileOffered{"thief", {"other", endless, endless, endless, {}}});
    EXPECT_EQ(views::call_chat(ben).size(), 2);
    EXPECT_LT(views::call_files(ben).at(1).name.size() + views::call_files(ben).at(1).mime.size(), 500);
    EXPECT_TRUE(operations::save_call_file(ben, id).wait());
}

TEST_F(CallFilesTest, SendingReportsWhyItFailed) {
    talk();
    EXPECT_EQ(operations::send_call_file(ada, write("large", (200 << 20) + 1)).wait().error(),
              MessengerError::TooBig);
    EXPECT_FALSE(operations::send_call_file(ada, outside.path()).wait());
    EXPECT_FALSE(operations::send_call_file(ada, outside.path() / "missing").wait());
    EXPECT_TRUE(views::call_files(ada).empty());
    ASSERT_TRUE(operations::leave_call(ada).wait());
    EXPECT_EQ(operations::send_call_file(ada, write("small", 1)).wait().error(), MessengerError::NoCall);
}

} // namespace
} // namespace velmo
