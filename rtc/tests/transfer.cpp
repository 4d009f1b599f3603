#include "rtc/tests/transfer_test.h"
#include "rtc/transfer_link.h"
#include "rtc/transfer_messages.h"

#include <csignal>
#include <sys/prctl.h>
#include <sys/wait.h>

namespace velmo::rtc {
namespace {

/// Nothing in these tests may end because of a time limit.
constexpr auto endless = 1h;

TEST_F(TransferTest, FilesOfAllSizesArriveWhole) {
    for (std::int64_t size : {0L, 1L, 262'144L, 262'145L, 20'000'000L}) {
        room = Room::generate(false);
        sink = std::make_shared<TestSink>();
        const auto file = std::make_shared<TestFile>(size);
        auto serving = begin(serve_blocks(meeting(), "file", file, endless));
        EXPECT_TRUE(begin(fetch_blocks(meeting(), file->request(), sink, endless)).get());
        EXPECT_TRUE(sink->holds(*file)) << size;
        serving.get(); // it ends once the other side has what it wants
    }
}

TEST_F(TransferTest, OnlyMissingBlocksTravel) {
    const auto file = std::make_shared<TestFile>(10 * block_length);
    auto serving = begin(serve_blocks(meeting(), "file", file, endless));
    EXPECT_TRUE(begin(fetch_blocks(meeting(), {"file", file->size, {7, 2}}, sink, endless)).get());
    EXPECT_EQ(sink->blocks.size(), 2u);
    EXPECT_EQ(sink->blocks[7], file->block(7));
    serving.get();
    EXPECT_EQ(file->reads, 2);
    // If no blocks are missing, the other side isn't needed.
    EXPECT_TRUE(begin(fetch_blocks(meeting(), {"file", file->size}, sink, endless)).get());
}

TEST_F(TransferTest, EndsWhenTheOtherSideHasAnotherFile) {
    const auto file = std::make_shared<TestFile>(3 * block_length);
    struct Case {
        std::string_view what;
        FileRequest request;
    };
    for (auto& [what, request] : {Case{"another id", {"other", file->size, {0}}},
                                  Case{"fewer blocks", {"file", 5 * block_length, {1, 4}}},
                                  Case{"a shorter block", {"file", 3 * block_length - 1, {2}}}}) {
        room = Room::generate(false);
        auto serving = begin(serve_blocks(meeting(), "file", file, endless));
        EXPECT_FALSE(begin(fetch_blocks(meeting(), request, sink, endless)).get()) << what;
        serving.get();
    }
}

TEST_F(TransferTest, EndsWhenNothingCanBeStored) {
    const auto file = std::make_shared<TestFile>(10 * block_length);
    sink->stored = [] { return false; };
    auto serving = begin(serve_blocks(meeting(), "file", file, endless));
    EXPECT_FALSE(begin(fetch_blocks(meeting(), file->request(), sink, endless)).get());
    serving.get();
}

TEST_F(TransferTest, EndsWhenNobodyComes) {
    const auto file = std::make_shared<TestFile>(1);
    EXPECT_FALSE(begin(fetch_blocks(meeting(), file->request(), sink, 50ms)).get());
    begin(serve_blocks(meeting(), "file", file, 50ms)).get();
    server.reset();
    EXPECT_FALSE(begin(fetch_blocks({"ws://127.0.0.1:9/ws", room}, file->request(), sink, endless)).get());
}

// In the following tests, one side breaks the rules.

/// Waits until the channel is open.
awaitable<void> connect(TransferLink& link) {
    while (auto event = co_await link.next()) {
        if (std::holds_alternative<peer_event::ChannelState>(*event))
            co_return;
    }
    ADD_FAILURE() << "no connection";
}

TEST_F(TransferTest, WhoSendsMoreThanAskedForIsCutOff) {
    const auto file = std::make_shared<TestFile>(10 * block_length);
    // The flood arrives while the first block is being stored, so that it can't be discarded immediately.
    std::promise<void> flooded;
    sink->stored = [&] {
        flooded.get_future().wait();
        return true;
    };
    auto flood = [&]() -> awaitable<void> {
        TransferLink link(co_await boost::asio::this_coro::executor, meeting(), endless);
        co_await connect(link);
        link.send(block_pieces(0, *file->block(0)));
        for (int i = 0; i < 40; ++i)
            link.send(block_pieces(99, *file->block(0)));
        while (link.waiting() > 0)
            co_await link.next();
        flooded.set_value();
        while (co_await link.next()) {
        }
    };
    auto flooding = begin(flood());
    EXPECT_FALSE(begin(fetch_blocks(meeting(), file->request(), sink, endless)).get());
    flooding.get();
}

TEST_F(TransferTest, WhoAsksWithoutEndIsCutOff) {
    const auto file = std::make_shared<TestFile>(10 * block_length);
    auto ask = [](Meeting meeting) -> awaitable<void> {
        TransferLink link(co_await boost::asio::this_coro::executor, std::move(meeting), endless);
        co_await connect(link);
        for (int i = 0; i < 10'000; ++i)
            link.send_text(ask_for_block("file", 0));
        while (co_await link.next()) {
        }
    };
    auto asking = begin(ask(meeting()));
    begin(serve_blocks(meeting(), "file", file, endless)).get();
    EXPECT_LT(file->reads, 10'000);
    asking.get();
}

/// Run in the process that gets killed.
TEST_F(TransferTest, DISABLED_ServesUntilItIsKilled) {
    const auto link = parse_room_link(::getenv("VELMO_TEST_ROOM")).value();
    begin(serve_blocks({::getenv("VELMO_TEST_SERVER"), link}, "file",
                       std::make_shared<TestFile>(400 * block_length), endless))
        .get();
}

TEST_F(TransferTest, GoesOnAfterTheOtherSideWasKilled) {
    const auto url = "VELMO_TEST_SERVER=" + server->url(), link = "VELMO_TEST_ROOM=" + room.link();
    const char* const variables[] = {url.c_str(), link.c_str(), nullptr};
    const char* const arguments[] = {"rtc-tests", "--gtest_filter=*ServesUntilItIsKilled",
                                     "--gtest_also_run_disabled_tests", "--gtest_brief=1", nullptr};
    const auto killed = ::fork();
    if (killed == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        ::execve("/proc/self/exe", const_cast<char**>(arguments), const_cast<char**>(variables));
        ::_exit(1);
    }
    const auto file = std::make_shared<TestFile>(400 * block_length);
    sink->stored = [&] { return sink->blocks.size() < 20 || ::kill(killed, SIGKILL) == 0; };
    EXPECT_FALSE(begin(fetch_blocks(meeting(), file->request(), sink, endless)).get());
    ::waitpid(killed, nullptr, 0);

    auto rest = file->request();
    std::erase_if(rest.missing, [&](auto index) { return sink->blocks.contains(index); });
    EXPECT_LE(rest.missing.size(), 380u);
    EXPECT_GT(rest.missing.size(), 0u);
    room = Room::generate(false);
    sink->stored = [] { return true; };
    auto serving = begin(serve_blocks(meeting(), "file", file, endless));
    EXPECT_TRUE(begin(fetch_blocks(meeting(), rest, sink, endless)).get());
    EXPECT_TRUE(sink->holds(*file));
    serving.get();
}

} // namespace
} // namespace velmo::rtc
