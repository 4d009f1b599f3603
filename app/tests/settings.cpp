#include "app/settings/settings.h"

#include "app/settings/server_host.h"
#include "platform/tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sys/stat.h>

namespace velmo {

namespace {

class SettingsFile : public testing::Test {
protected:
    void write(std::string_view text) { std::ofstream(m_file) << text; }
    std::string text() { return std::string(text_of(files::read(m_file).value().value())); }
    const std::filesystem::path& folder() { return m_folder.path(); }

private:
    TemporaryFolder m_folder;
    std::filesystem::path m_file = m_folder.path() / "desktop.json";
};

} // namespace

TEST_F(SettingsFile, KeepsEverySettingInAFileForTheOwnerAlone) {
    Prefs prefs{.window = SavedWindow{-1920, 0.5, 812.3, 600, true, "DP-1"},
                .last_chat = "d:\"a\"",
                .sidebar = 280,
                .server_host = "velmo.example",
                .quit_on_close = true,
                .auto_lock = "restart"};
    ASSERT_TRUE(prefs::save(prefs, folder()));
    EXPECT_EQ(prefs::load(folder()), prefs);
    EXPECT_EQ(text(), R"({
  "window": {
    "x": -1920.0,
    "y": 0.5,
    "w": 812.3,
    "h": 600.0,
    "maximized": true,
    "display": "DP-1"
  },
  "last_chat": "d:\"a\"",
  "sidebar": 280.0,
  "server_host": "velmo.example",
  "quit_on_close": true,
  "auto_lock": "restart"
})");
    struct stat status{};
    ::stat((folder() / "desktop.json").c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0600U);

    ASSERT_TRUE(prefs::save({}, folder()));
    EXPECT_EQ(text(), "{}");
}

TEST_F(SettingsFile, IsIgnoredIfAnyOfItIsMalformed) {
    EXPECT_EQ(prefs::load(folder()), Prefs());
    const std::pair<const char*, Prefs> cases[] = {
        {R"({"sidebar": 280, "from tomorrow": [1]})", {.sidebar = 280}},
        {R"({"window": null, "quit_on_close": true})", {.quit_on_close = true}},
        {R"({"quit_on_close": true, "window": {"x": 1, "y": 1, "w": 800}})", {}},
        {R"({"sidebar": 280, "sidebar": 300})", {}},
        {R"({"sidebar": 280} and more)", {}},
        {R"({"sidebar": 28)", {}},
    };
    for (const auto& [text, expected] : cases) {
        write(text);
        EXPECT_EQ(prefs::load(folder()), expected) << text;
    }
}

TEST_F(SettingsFile, SaysWhenAChangeIsNotKeptAndKeepsItTheNextTime) {
    const auto place = folder() / "velmo";
    Settings settings(place);
    const auto set_sidebar = [](Prefs& prefs) { prefs.sidebar = 300; };
    EXPECT_FALSE(settings.change(set_sidebar).result()) << "there is no such folder";
    EXPECT_EQ(settings.prefs().sidebar, 300);

    std::filesystem::create_directory(place);
    EXPECT_TRUE(settings.change(set_sidebar).result());
    EXPECT_EQ(prefs::load(place).sidebar, 300);

    std::filesystem::remove(place / "desktop.json");
    EXPECT_TRUE(settings.change(set_sidebar).result());
    EXPECT_FALSE(std::filesystem::exists(place / "desktop.json")) << "nothing has changed";
}

TEST(ServerHost, IsFoundInWhatPeoplePaste) {
    const std::pair<const char*, const char*> cases[] = {
        {"  HTTPS://Velmo.Example:443/path?x#y ", "velmo.example"},
        {"velmo.example.", "velmo.example."},
        {"host:1:2", nullptr},
        {"https://", nullptr},
        {"-host", nullptr},
        {"my_host", nullptr},
        {"ann@host", nullptr},
        {"bücher.example", nullptr},
    };
    for (const auto& [typed, expected] : cases)
        EXPECT_EQ(normalise_host_input(typed), expected ? std::optional<std::string>(expected) : std::nullopt)
            << typed;
    EXPECT_EQ(server_host_label("wss://velmo.example:80/ws"), "velmo.example");
}

TEST(ServerHost, OnlyLocalServersAreSpokenToWithoutEncryption) {
    EXPECT_EQ(server_url_of(""), "ws://localhost:5281/ws");
    EXPECT_EQ(server_url_of("192.168.1.20"), "ws://192.168.1.20:5281/ws");
    EXPECT_EQ(server_url_of("192.168.evil.example"), "wss://192.168.evil.example/ws");
    EXPECT_EQ(server_url_of("10.0.0.1"), "wss://10.0.0.1/ws");
}

} // namespace velmo
