#pragma once
#include "core/base64url.h"
#include "core/hash.h"
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/tests/chat_test.h"
#include "platform/files.h"

namespace velmo {

/// Ada and Ben send each other files, which are saved under their own data.
struct FilesTest : ChatTest {
    FilesTest() {
        for (auto* user : {&ada, &ben})
            save_beside_data(*user);
    }

    static void save_beside_data(User& user) {
        operations::use_downloads_folder(user, user.folder() / "Downloads");
    }

    /// Bytes that nothing else has, and that show where they belong.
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

    /// Gives the file's id.
    std::string send_file(User& from, Bytes content, std::string name = "cat.bin") const {
        const auto message =
            operations::send_file(from, chat, {.content = std::move(content), .name = std::move(name)})
                .wait();
        return views::message(from, message.value())->file->id;
    }

    static std::string state_of(const User& user, const std::string& file) {
        const auto found = views::file(user, file);
        return found ? found->file.state : "";
    }
    static bool becomes(const User& user, const std::string& file, const std::string& state) {
        const bool is = eventually([&] { return state_of(user, file) == state; });
        EXPECT_EQ(state_of(user, file), state);
        return is;
    }
    /// What stands in the folder where a file was saved; empty when it isn't there.
    static Bytes saved(const User& user, const std::string& file) {
        const auto found = views::file(user, file);
        if (!found || !found->saved_as)
            return {};
        return files::read(*found->saved_as).value().value_or(Bytes());
    }
    /// No content stays behind for which there is no use.
    static bool keeps_nothing(const User& user) {
        return eventually([&] { return user.find<int>("SELECT 1 FROM fileBlock LIMIT 1").empty(); });
    }
};

} // namespace velmo
