#include "rtc/files_in.h"
#include "rtc/tests/caller.h"

#include <fstream>

namespace velmo::rtc {
namespace {

using namespace call_report;
namespace fs = std::filesystem;

std::string content_of(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST_F(CallTest, FilesGoToEverybodyInTheirOrder) {
    Caller ann(pool, *server, room);
    std::ofstream(folder.path() / "early") << "content";
    ann.call->send_file({"early", "file", "n", "m", folder.path() / "early", 7});
    EXPECT_EQ(ann.expect<FileFailed>().file, "early") << "nobody is there yet";
    Caller ben(pool, *server, room);
    ann.expect<PeerJoined>();
    ben.expect<PeerJoined>();
    std::vector<std::string> contents;
    for (const std::size_t size : {0u, 16'384u, 16'385u, 5'000'000u}) {
        auto& content = contents.emplace_back(size, '\0');
        for (std::size_t i = 0; i < size; ++i)
            content[i] = static_cast<char>(i / 251);
        const auto path = folder.path() / std::to_string(size);
        std::ofstream(path, std::ios::binary) << content;
        ann.call->send_file({std::to_string(size), "file", "a/b.txt", "text/plain", path, size});
    }
    EXPECT_EQ(ann.expect<FileOffered>().file.id, "0");
    for (const auto& content : contents) {
        const auto arrived = ben.expect<FileComplete>().file;
        EXPECT_EQ(arrived.size, content.size());
        EXPECT_EQ(arrived.path.filename(), "b.txt");
        EXPECT_TRUE(content_of(arrived.path) == content) << content.size();
        EXPECT_EQ(ann.expect<FileComplete>().file.id, arrived.id);
    }
    ann.call->send_file({"missing", "file", "n", "m", folder.path() / "missing", 1});
    EXPECT_EQ(ann.expect<FileFailed>().file, "missing");
    const auto path = folder.path() / "16384";
    ann.call->send_file({"short", "file", "n", "m", path, 99'999});
    EXPECT_EQ(ann.expect<FileFailed>().file, "short");
    EXPECT_EQ(ben.expect<FileOffered>().file.id, "short");
    ann.call.reset();
    EXPECT_EQ(ben.expect<FileFailed>().file, "short");
}

TEST_F(CallTest, TakesOnlySoManyFiles) {
    Caller ann(pool, *server, room), ben(pool, *server, room);
    ann.expect<PeerJoined>();
    ben.expect<PeerJoined>();
    std::ofstream(folder.path() / "file") << "content";
    const auto send = [&](std::string id) {
        ann.call->send_file({std::move(id), "file", "n", "m", folder.path() / "file", 7});
    };
    for (int i = 0; i <= most_files; ++i)
        send(std::to_string(i));
    EXPECT_EQ(ben.expect<Notice>().reason, "files_full");
    ben.expect<FileComplete>([](const auto& file) { return file.file.id == std::to_string(most_files - 1); });
    send("one more");
    ann.expect<FileOffered>([](const auto& file) { return file.file.id == "one more"; });
    ann.call->write("that was all");
    EXPECT_TRUE(std::holds_alternative<Chat>(ben.expect_first<FileOffered, Chat>()));
}

/// Feeds in what one person would send.
struct FilesInTest : testing::Test {
    ~FilesInTest() override { pool.join(); }

    static Bytes piece(std::uint8_t number, std::uint8_t index, std::size_t size = 1) {
        Bytes frame(5 + size, index);
        frame[0] = number;
        frame[1] = frame[2] = frame[3] = 0;
        return frame;
    }
    static call_message::FileMeta meta(std::string id, std::int64_t size, std::int64_t chunks) {
        return {256 + 7, std::move(id), "file", "name", "m", size, chunks};
    }
    bool is_folder_empty() const {
        return std::none_of(fs::recursive_directory_iterator(folder.path()),
                            fs::recursive_directory_iterator(),
                            [](const auto& entry) { return entry.is_regular_file(); });
    }

    TemporaryFolder folder;
    boost::asio::thread_pool pool{2};
    std::shared_ptr<Reports> reports = std::make_shared<Reports>();
    std::shared_ptr<FilesIn> files = std::make_shared<FilesIn>(
        pool.get_executor(), "ann", folder.path(),
        [reports = reports](CallReport report) { reports->put(std::move(report)); });
};

TEST_F(FilesInTest, PiecesMayComeFirstAndTwice) {
    files->receive(piece(7, 1, 100));
    files->receive(piece(7, 0, FilesIn::piece_size));
    files->receive(piece(7, 1, 50));
    files->announce(meta("a", 16'484, 2));
    const auto file = reports->expect<FileComplete>().file;
    EXPECT_EQ(fs::file_size(file.path), 16'484u);
    EXPECT_EQ(content_of(file.path).back(), 1);
    EXPECT_EQ(fs::status(file.path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST_F(FilesInTest, AnAnnouncementThatComesAgainChangesNothing) {
    files->announce(meta("a", 16'385, 2));
    files->receive(piece(7, 0, FilesIn::piece_size));
    files->announce(meta("a", 16'385, 2));
    files->receive(piece(7, 1));
    const auto file = reports->expect<FileComplete>().file;
    EXPECT_EQ(content_of(file.path), std::string(FilesIn::piece_size, '\0') + '\1');
}

TEST_F(FilesInTest, RefusesFilesThatExceedTheLimits) {
    for (int i = 0; i < 256; ++i) // more than may be kept before an announcement
        files->receive(piece(7, static_cast<std::uint8_t>(i), 300'000));
    files->announce(meta("flood", 4'177'920, 255));
    files->announce(meta("huge", (1LL << 31) + 1, 131'073));
    files->announce(meta("odd", 16'385, 1));
    files->announce(meta("next", 1, 1)); // and the file after it is received as usual
    files->receive(piece(7, 0));
    EXPECT_EQ(reports->expect<FileOffered>().file.id, "next");
    EXPECT_EQ(reports->expect<FileComplete>().file.id, "next");
}

TEST_F(FilesInTest, EmptyPiecesCountTowardsTheLimit) {
    for (std::uint32_t i = 0; i < 300'000; ++i)
        files->receive({7, static_cast<std::uint8_t>(i >> 24), static_cast<std::uint8_t>(i >> 16),
                        static_cast<std::uint8_t>(i >> 8), static_cast<std::uint8_t>(i)});
    files->announce(meta("flood", 1, 1));
    files->announce(meta("next", 1, 1));
    EXPECT_EQ(reports->expect<FileOffered>().file.id, "next");
    files->receive(piece(7, 0));
    EXPECT_EQ(reports->expect<FileComplete>().file.id, "next");
}

/// The sender doesn't know that it failed, and sends the rest anyway.
TEST_F(FilesInTest, IgnoresTheRestOfAFailedFile) {
    const auto send = [&](std::uint8_t number, int pieces) {
        for (int i = 0; i < pieces; ++i)
            files->receive(piece(number, static_cast<std::uint8_t>(i), 300'000));
    };
    const auto announce = [&](std::int64_t number, std::string id, std::int64_t size) {
        files->announce({number, std::move(id), "file", "name", "m", size, size});
    };
    files->announce(meta("failed", 4'194'304, 256));
    send(8, 223); // as much as may be kept before an announcement
    send(7, 1);
    EXPECT_EQ(reports->expect<FileFailed>().file, "failed");
    announce(8, "waited", 1);
    EXPECT_EQ(reports->expect<FileComplete>().file.id, "waited");

    send(7, 256);
    announce(9, "empty", 0);
    EXPECT_EQ(reports->expect<FileComplete>().file.id, "empty");
    announce(10, "next", 1);
    files->receive(piece(10, 0));
    EXPECT_EQ(reports->expect<FileComplete>().file.id, "next");
}

/// Its sender takes it for sent.
TEST_F(FilesInTest, WhatCantBeStoredIsShownAsFailed) {
    std::ofstream(folder.path() / "file") << "where a folder should be";
    files = std::make_shared<FilesIn>(
        pool.get_executor(), "ann", folder.path() / "file",
        [reports = reports](CallReport report) { reports->put(std::move(report)); });
    files->announce(meta("a", 1, 1));
    EXPECT_EQ(reports->expect<FileOffered>().file.id, "a");
    EXPECT_EQ(reports->expect<FileFailed>().file, "a");
}

TEST_F(FilesInTest, AnnouncedFilesDontOccupyTheDisk) {
    const auto before = fs::space(folder.path()).free;
    files->announce(meta("a", 1 << 30, 1 << 16));
    reports->expect<FileOffered>();
    EXPECT_GT(fs::space(folder.path()).free + (1 << 29), before);
}

TEST_F(FilesInTest, UnfinishedFilesAreDeleted) {
    files->announce(meta("a", 16'385, 2));
    files->receive(piece(7, 0, FilesIn::piece_size));
    files->announce(meta("b", 16'385, 2)); // reuses its number
    EXPECT_EQ(reports->expect<FileFailed>().file, "a");
    files->close();
    EXPECT_EQ(reports->expect<FileFailed>().file, "b");
    EXPECT_TRUE(is_folder_empty());
}

} // namespace
} // namespace velmo::rtc
