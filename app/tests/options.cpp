#include "app/start/options.h"

#include "platform/tests/temporary_folder.h"

#include <fstream>
#include <gmock/gmock.h>
#include <map>

namespace velmo {

using testing::ElementsAre;

namespace {

StartOptions read(const std::vector<std::string>& arguments,
                  const std::map<std::string, std::string>& variables = {}) {
    return read_options(arguments,
                        [&](const char* name) {
                            const auto found = variables.find(name);
                            return found == variables.end() ? std::nullopt : std::optional(found->second);
                        })
        .value();
}

} // namespace

TEST(Options, TheCommandLineComesBeforeTheEnvironment) {
    const std::map<std::string, std::string> variables{{"VELMO_SERVER", "ws://a/ws"}, {"VELMO_DATA", "/a"}};
    auto options =
        read({"--server", "wss://b/ws", "--data", "/b", "--data", "/c", "--background"}, variables);
    EXPECT_EQ(options.server, "wss://b/ws");
    EXPECT_EQ(read({"--server", ""}, variables).server, std::nullopt);
    EXPECT_EQ(options.data_folder, "/b");
    EXPECT_TRUE(options.background);

    options = read({"--unknown", "--data"}, variables);
    EXPECT_EQ(options.server, "ws://a/ws");
    EXPECT_EQ(options.data_folder, "/a");
    EXPECT_EQ(options.downloads, std::nullopt);
    EXPECT_EQ(read({}).data_folder.filename(), "velmo");
}

TEST(Options, AnAppearanceOtherThanDarkIsLight) {
    EXPECT_EQ(read({}).appearance, Appearance::System);
    EXPECT_EQ(read({"--appearance", "dark"}).appearance, Appearance::Dark);
    EXPECT_EQ(read({"--appearance", "Dark"}).appearance, Appearance::Light);
}

TEST(Options, StepsComeFromArgumentsThenFromTheScriptThenFromTheSnapshot) {
    const TemporaryFolder folder;
    const auto script = folder.path() / "script";
    std::ofstream(script) << "  mark:a # b \r\n\n # note\nquit";
    const auto options =
        read({"--snapshot", "x.png", "--script", script, "--do", "--do", "mark:1", "--data", "/d"});
    EXPECT_THAT(options.steps,
                ElementsAre("--do", "mark:1", "mark:a # b", "quit", "wait:1200", "snapshot:x.png", "quit"));
    EXPECT_EQ(options.downloads, "/d/Downloads");

    std::ofstream(script) << "\xff";
    for (const std::string path : {"/nowhere", script.c_str()})
        EXPECT_THAT(read_options(std::vector<std::string>{"--script", path}).error(),
                    testing::StartsWith("--script " + path + ": "));
}

} // namespace velmo
