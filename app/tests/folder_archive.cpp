#include "app/files/folder_packer.h"
#include "platform/tests/temporary_folder.h"

#include <fstream>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <zip.h>

namespace velmo {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

struct FolderArchives : testing::Test {
    void write(const fs::path& name, std::string_view text) {
        fs::create_directories((folder.path() / name).parent_path());
        std::ofstream(folder.path() / name) << text;
    }
    std::vector<fs::path> pack(std::vector<fs::path> names) {
        for (fs::path& name : names)
            name = folder.path() / name;
        auto packed = packer.pack(std::move(names));
        packed.waitForFinished();
        return packed.result();
    }

    TemporaryFolder folder;
    FolderPacker packer{folder.path()};
};

/// The names in the archive, and the contents of the files.
std::vector<std::string> content_of(const fs::path& archive) {
    zip_t* zip = zip_open(archive.c_str(), ZIP_RDONLY | ZIP_CHECKCONS, nullptr);
    std::vector<std::string> content;
    for (zip_uint64_t i = 0; zip && i < static_cast<zip_uint64_t>(zip_get_num_entries(zip, 0)); ++i) {
        zip_stat_t entry;
        zip_stat_index(zip, i, 0, &entry);
        std::string text(entry.size, ' ');
        zip_file_t* file = zip_fopen_index(zip, i, 0);
        zip_fread(file, text.data(), text.size());
        zip_fclose(file);
        content.push_back(text.empty() ? entry.name : entry.name + (": " + text));
    }
    if (zip)
        zip_close(zip);
    return content;
}

} // namespace

TEST_F(FolderArchives, ContainNoLinksOrDevices) {
    write("Photos/b.jpg", "bee");
    write("Photos/A.txt", "aye");
    write("Photos/f\xfc.txt", "one");
    write("Photos/f\xf6.txt", "other");
    write("Photos/y/f", "y");
    write("Photos/z/f", "z");
    write("elsewhere", "secret");
    fs::create_directory(folder.path() / "Photos/empty");
    fs::create_symlink(folder.path() / "elsewhere", folder.path() / "Photos/link");
    fs::create_directory_symlink(folder.path(), folder.path() / "Photos/loop");
    ASSERT_EQ(::mkfifo((folder.path() / "Photos/pipe").c_str(), 0600), 0);

    const auto archives = pack({"Photos", "Photos/y/"});
    ASSERT_EQ(archives.size(), 2U);
    EXPECT_EQ(archives[0].filename(), "Photos.zip");
    EXPECT_THAT(content_of(archives[0]),
                ElementsAre("Photos/", "Photos/A.txt: aye", "Photos/b.jpg: bee", "Photos/f\uFFFD.txt: other",
                            "Photos/f\uFFFD (2).txt: one", "Photos/z/", "Photos/z/f: z", "Photos/y/",
                            "Photos/y/f: y", "Photos/empty/"));
    EXPECT_THAT(content_of(archives[1]), ElementsAre("y/", "y/f: y"));
}

TEST_F(FolderArchives, HaveNamesThatFitOnTheDisk) {
    const std::string longest(255, 'a');
    write(longest + "/f", "text");
    const auto archives = pack({longest});
    ASSERT_EQ(archives.size(), 1U);
    EXPECT_EQ(archives[0].filename(), longest.substr(4) + ".zip");
    EXPECT_THAT(content_of(archives[0]), ElementsAre(longest + "/", longest + "/f: text"));
}

TEST_F(FolderArchives, AreDeletedIfTheyCantBeCompleted) {
    write("good/file", "text");
    write("huge/file", "");
    fs::resize_file(folder.path() / "huge/file", 0xFFFFFFFF);
    const auto archives = pack({"huge", "gone", "good"});
    ASSERT_EQ(archives.size(), 1U);
    EXPECT_EQ(archives[0].filename(), "good.zip");

    struct stat place{};
    ASSERT_EQ(::stat((folder.path() / "archives").c_str(), &place), 0);
    EXPECT_EQ(place.st_mode & 0777U, 0700U);
    for (const auto& entry : fs::recursive_directory_iterator(folder.path() / "archives")) {
        if (entry.is_regular_file())
            EXPECT_EQ(entry.path(), archives[0]);
    }
}

} // namespace velmo
