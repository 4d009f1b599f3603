#pragma once
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/tests/chat_test.h"
#include "platform/file_io.h"

namespace velmo {

/// Helpers for all tests of files.
struct FileTools {
    static void save_beside_data(User& user) {
        operations::use_downloads_folder(user, user.folder() / "Downloads");
    }

    /// Unique content whose bytes reveal their position.
    static Bytes content_of(std::size_t size) {
        Bytes content(size);
        std::uint32_t state = 2463534242;
        for (auto& byte : content) {
            state ^= state << 13;
            state ^= state >> 17;
            state ^= state << 5;
            byte = static_cast<std::uint8_t>(state);
        }
        return content;
    }

    /// Returns the id of the file.
    static std::string send_file(User& from, const std::string& chat, Bytes content,
                                 std::string name = "cat.bin") {
        const auto message =
            operations::send_file(from, chat, {.content = std::move(content), .name = std::move(name)})
                .wait();
        return views::message(from, message.value())->file->id;
    }

    static bool becomes(const User& user, const std::string& file, FileState state) {
        std::optional<FileDetails> found;
        const bool is = eventually([&] {
            found = views::file(user, file);
            return found && found->file.state == state;
        });
        EXPECT_TRUE(is) << (found ? word_of(found->file.state) : "not there") << ", not " << word_of(state);
        return is;
    }
    /// The content of a saved file; empty if it isn't in its folder.
    static Bytes saved(const User& user, const std::string& file) {
        const auto found = views::file(user, file);
        if (!found || !found->saved_as)
            return {};
        return files::read(*found->saved_as).value().value_or(Bytes());
    }
    /// Whether no unneeded content is left.
    static bool keeps_nothing(const User& user) {
        return eventually([&] { return user.find<int>("SELECT 1 FROM fileBlock LIMIT 1").empty(); });
    }

    /// Makes the server forget its copies of files, as it does after some time.
    static void forget_copies(const TemporaryFolder& server) {
        auto database = sqlite::Connection::open(server.path() / "blobs.db").value();
        ASSERT_TRUE(database.execute("DELETE FROM blob"));
    }
};

/// Ada and Ben send each other files.
struct FilesTest : ChatTest, FileTools {
    FilesTest() {
        for (auto* user : {&ada, &ben})
            save_beside_data(*user);
    }

    /// Brings both online and waits until they know about each other.
    void start_both() {
        start(ada);
        start(ben);
        ASSERT_TRUE(eventually(
            [&] { return views::is_online(ada, ben.account()) && views::is_online(ben, ada.account()); }));
    }
    /// Sends Ben a file that waits on the server.
    std::string leave_on_server(const Bytes& content) {
        start(ada);
        const auto file = send_file(ada, chat, content);
        EXPECT_TRUE(becomes(ada, file, FileState::Complete));
        EXPECT_TRUE(eventually([&] { return waiting_of(ada).empty(); }));
        return file;
    }
};

} // namespace velmo
