#include "app/settings/updates.h"

#include "platform/tests/temporary_folder.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

#include <fstream>

namespace velmo {

TEST(NewVersion, IsReadStrictly) {
    const std::pair<const char*, const char*> good[] = {
        {R"({"version":"0.2","url":"https://a/b","sha256":"f"})", "https://a/b"},
        {R"({"url":"HTTPS://a","more":{"url":1},"version":"x"} )", "HTTPS://a"},
        {R"(["0.2","https://a"])", "https://a"},
    };
    for (const auto& [document, url] : good) {
        const auto found = NewVersion::parse(document);
        ASSERT_TRUE(found) << document;
        EXPECT_EQ(found->url, url);
    }
    for (const char* document :
         {"", "<html>", R"({"version":"0.2"})", R"({"version":"0.2","url":"http://a"})",
          R"({"version":"0.2","url":"https://"})", R"({"version":2,"url":"https://a"})",
          R"({"version":"0.2","version":"0.3","url":"https://a"})",
          R"({"version":"0.2","url":"https://a"} 1)"})
        EXPECT_FALSE(NewVersion::parse(document)) << document;
}

TEST(NewVersion, IsComparedByItsNumbers) {
    for (const char* newer : {"0.1.0.242", "0.1.1", "1", " 0.1.0.241.1 ", "0.2-beta"})
        EXPECT_TRUE(is_newer(newer, "0.1.0.241")) << newer;
    for (const char* other :
         {"0.1.0.241", "0.1.0.241.0", "0.1.0", "0.1.0-beta", "new", "", "0.99999999999999999999999"})
        EXPECT_FALSE(is_newer(other, "0.1.0.241")) << other;
}

TEST(Updates, TellOfANewerVersionUntilTheUserClosesThat) {
    const TemporaryFolder folder;
    Settings settings(folder.path());
    const auto document = folder.path() / "version.json";
    const auto publish = [&](const char* version) {
        std::ofstream(document) << R"({"url":"https://velmo.example/get","version":")" << version << "\"}";
    };
    Updates updates(settings, "file://" + document.native(), false);
    const auto check = [&] {
        updates.check();
        updates.check(); // ignored while the first check is running
        EXPECT_EQ(updates.status(), "Checking…");
        while (updates.status() == "Checking…")
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
        return updates.status();
    };
    EXPECT_EQ(check(), "Couldn't check: the version file can't be read.");
    publish("0.1");
    EXPECT_EQ(check(), "velmo is up to date.");
    EXPECT_FALSE(updates.is_news());

    publish("77.1");
    EXPECT_EQ(check(), "");
    EXPECT_EQ(updates.version(), "77.1");
    EXPECT_TRUE(updates.is_news());
    updates.dismiss();
    EXPECT_FALSE(updates.is_news());
    EXPECT_EQ(updates.version(), "77.1");
    publish("77.2");
    check();
    EXPECT_TRUE(updates.is_news());

    Updates nowhere(settings, {}, false);
    nowhere.check();
    EXPECT_EQ(nowhere.status(), "Couldn't check: this copy of velmo doesn't look for updates.");
}

} // namespace velmo
