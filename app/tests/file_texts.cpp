#include "app/content/file_status.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(FileTexts, GiveEachKindOfFileItsIcon) {
    struct Case {
        const char* name;
        const char* mime;
        const char* icon;
    };
    const Case cases[] = {
        {"photo.JPG", "", "image"},
        {"photo", "image/png", "image"},
        {"clip.mp4", "audio/mp4", "film"},
        {"voice", "audio/aac", "music"},
        {"song.flac", "", "music"},
        {"archive.tar.gz", "", "file-archive"},
        {"scan", "application/pdf", "file-text"},
        {"notes.md", "", "file-text"},
        {"table.ods", "", "file-spreadsheet"},
        {".bashrc", "", "file"},
        {".png", "", "file"},
        {"", "", "file"},
    };
    for (const auto& [name, mime, icon] : cases)
        EXPECT_EQ(icon_of_file(name, mime), icon) << name;
}

TEST(FileTexts, KnowWhatOpeningWouldRun) {
    for (const char* name :
         {"setup.EXE", "report.pdf.js", "velmo.desktop", "tool.AppImage", "a.run", "a.ksh"})
        EXPECT_TRUE(is_program(name)) << name;
    for (const char* name : {"notes.txt", ".exe", "exe", "archive.tar.gz", "photo.jpg", "a."})
        EXPECT_FALSE(is_program(name)) << name;
}

/// Tests the texts on a file's card, and over a picture that hasn't arrived.
TEST(FileTexts, SayHowFarAFileIs) {
    constexpr FileSituation away, online{.sender_is_online = true}, group{.in_group = true},
        paused{.sender_is_online = true, .fraction = 0.4}, moving{.fraction = 0.25},
        full{.drive_is_full = true, .fraction = 0.25};
    using enum FileState;
    struct Case {
        FileState state;
        bool mine;
        const char* error;
        std::int64_t size;
        FileSituation situation;
        const char* line;
        const char* hint;
    };
    const Case cases[] = {
        {Complete, false, nullptr, 2'500'000, away, "2.5 MB", ""},
        {Saved, false, nullptr, 2'500'000, away, "Saved · 2.5 MB", ""},
        {Remote, false, nullptr, 5000, group, "Get from a member · 5 KB", "Get from a member"},
        {Remote, false, nullptr, 5000, away, "Waiting for sender · 5 KB", "Waiting for sender"},
        {Remote, false, nullptr, 5000, online, "Click to download · 5 KB", "Click to download"},
        {Remote, false, nullptr, 5000, paused, "Paused · Click to resume · 5 KB", "Paused · Click to resume"},
        {Transferring, false, nullptr, 2'000'000, away, "Receiving 0% · 0 bytes of 2.0 MB", ""},
        {Transferring, false, nullptr, 2'000'000, moving, "Receiving 25% · 500 KB of 2.0 MB", ""},
        {Transferring, false, nullptr, 2'000'000, full, "Waiting for room on the drive · 500 KB of 2.0 MB",
         ""},
        {Uploading, true, nullptr, 2'000'000, full, "Sending 25% · 500 KB of 2.0 MB", ""},
        {Failed, false, nullptr, 800, online, "Didn't arrive · Click to try again · 800 bytes",
         "Didn't arrive · Click to try again"},
        {Failed, false, "disk_full", 800, group, "Not enough room · 800 bytes",
         "Not enough room · Click to try again"},
        {Failed, false, "write_failed", 800, away, "Couldn't be saved here · 800 bytes",
         "Couldn't be saved here · Click to try again"},
        {Failed, true, nullptr, 800, online, "800 bytes", ""}, // the file was never read in, so nobody has it
        {Deleted, false, nullptr, 800, online, "800 bytes", ""},
    };
    for (const Case& test : cases) {
        MessageEntry message;
        message.mine = test.mine;
        message.file.emplace();
        message.file->state = test.state;
        message.file->size = test.size;
        if (test.error)
            message.file->error = test.error;
        const ChatFile file{std::make_shared<const MessageEntry>(message)};
        EXPECT_EQ(status_line(file, test.situation), test.line);
        EXPECT_EQ(fetch_hint(file, test.situation), test.hint) << test.line;
    }
}

} // namespace velmo
