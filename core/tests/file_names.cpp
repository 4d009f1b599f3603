/*
 * Feeds names of files and folders to the naming functions and compares the exact text that comes
 * back. Length is measured in two ways: cleaned names stop at 200 UTF-16 units, numbered names at
 * 255 UTF-8 bytes. In both, a letter with its marks stays whole or goes as a whole.
 */
#include "core/file_names.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(FileNames, AreSafeOnEveryOperatingSystem) {
    const std::string letters(250, 'a');
    const std::string flag = "🇩🇪"; // one cluster of 4 UTF-16 units
    struct Case {
        std::string name, safe;
    };
    // Names that are too long lose their front, so the extension survives: 250 letters and ".txt"
    // make 254 units, and the last 200 are 196 letters and ".txt". A flag and 197 letters make 201
    // units, so the flag goes and 197 remain. Trimming follows the cut: the two spaces in the
    // middle of one case end up in front and go, which leaves 198 letters. The device name check
    // needs trimmed text too, or "  con.txt" would pass it.
    for (const auto& [name, safe] : std::initializer_list<Case>{
             {"cat.jpg", "cat.jpg"},
             {"", "file"},
             {"   ", "file"},
             {" . . ", "file"},
             {"..", "file"},
             {"../../etc/passwd", "..-..-etc-passwd"},
             {"what: why?.txt", "what- why-.txt"},
             {"a\x01\x7F\u0085b\nc", "a---b-c"},
             {"end. . .", "end"},
             {"  first", "first"},
             {"über \xC3.txt", "über \uFFFD.txt"},
             {letters + ".txt", letters.substr(0, 196) + ".txt"},
             {letters.substr(0, 200), letters.substr(0, 200)},
             {flag + letters.substr(0, 196), flag + letters.substr(0, 196)},
             {flag + letters.substr(0, 197), letters.substr(0, 197)}, // never cuts a flag in half
             {"x" + letters.substr(0, 98) + "  " + letters.substr(0, 198), letters.substr(0, 198)},
             {"  con.txt", "_con.txt"},
         })
        EXPECT_EQ(sanitize_file_name(name), safe) << name;
}

TEST(FileNames, GuardsReservedDeviceNames) {
    for (const std::string name :
         {"con.txt", "Con .txt", "lpt5", "COM¹.tar.gz", "NUL", "conin$", "aux\u3000.x"})
        EXPECT_EQ(guard_reserved_name(name), "_" + name);
    // Spaces in front are not trimmed here, so " con" comes back unchanged and a caller has to
    // trim first.
    for (const std::string name : {"CONSOLE", "COM10", "COM", "COM⁴", ".con", " con", "", "file.con"})
        EXPECT_EQ(guard_reserved_name(name), name);
}

TEST(FileNames, ReceivedNamesLoseTheirFolders) {
    const std::string letters(250, 'a');
    struct Case {
        std::string sent, kept;
    };
    // What follows the last slash or backslash is kept, so "a/b/" leaves nothing and becomes
    // "file". Unlike in sanitize_file_name, dots in front go as well.
    for (const auto& [sent, kept] : std::initializer_list<Case>{
             {R"(..\..\evil.exe)", "evil.exe"},
             {R"(C:\x\report:old.txt)", "report-old.txt"},
             {"/etc/.bashrc", "bashrc"},
             {"Invoice \u202Efdp.exe", "Invoice fdp.exe"},
             {" ...  ", "file"},
             {"a/b/", "file"},
             {"", "file"},
             {letters + ".jpg", letters.substr(0, 196) + ".jpg"},
         })
        EXPECT_EQ(received_file_name(sent), kept) << sent;
}

/// One letter can carry more marks than a name has room for.
TEST(FileNames, StayWithinTheirLimitWhateverOneLetterCarries) {
    const auto marked = [](int marks) {
        std::string letter = "a";
        for (int mark = 0; mark < marks; ++mark)
            letter += "\u0301";
        return letter;
    };
    EXPECT_EQ(received_file_name(marked(40) + ".txt"), marked(40) + ".txt");
    // The letter and its marks are too long and go together; the ".txt" that is left then loses
    // its dot.
    EXPECT_EQ(received_file_name(marked(10'000) + ".txt"), "txt");
    EXPECT_EQ(numbered_name(marked(40) + ".txt", 2), marked(40) + " 2.txt");
    EXPECT_EQ(numbered_name(marked(200) + ".txt", 2), "file 2.txt");
}

TEST(FileNames, FoldersAreNamedAfterPeople) {
    struct Case {
        std::string person, folder;
    };
    // A name with nothing usable in it gives an empty folder name, not "file", so a caller has to
    // expect that.
    for (const auto& [person, folder] : std::initializer_list<Case>{
             {"Ann", "Ann"},
             {"  .hidden", "hidden"},
             {"a/b:c", "a-b-c"},
             {"What?", "What-"},
             {"CON", "_CON"},
             {"Ann\n\x01 B. ", "Ann B"},
             {" . ", ""},
             {std::string(99, 'a') + " bcd", std::string(99, 'a')},
         })
        EXPECT_EQ(folder_name(person), folder) << person;
}

TEST(FileNames, AreShortenedBeforeTheirExtension) {
    std::string long_word;
    while (long_word.size() < 300)
        long_word += "ש";
    EXPECT_EQ(numbered_name("photo.jpg"), "photo.jpg");
    EXPECT_EQ(numbered_name("photo.jpg", 2), "photo 2.jpg");
    // Each letter takes two bytes: 250 and ".zip" make 254, and one more letter would make 256.
    // With " 12.zip", 248 bytes fill the 255 exactly.
    EXPECT_EQ(numbered_name(long_word + ".zip"), long_word.substr(0, 250) + ".zip");
    EXPECT_EQ(numbered_name(long_word + ".zip", 12), long_word.substr(0, 248) + " 12.zip");
}

TEST(FileNames, AreShownWithoutMarksThatHideTheExtension) {
    EXPECT_EQ(shown_file_name("holiday\u202Egpj.exe"), "holidaygpj.exe");
    EXPECT_EQ(shown_file_name(" \u2067photo.jpg\u2069    \u00A0 \n .exe "), "photo.jpg .exe");
    EXPECT_EQ(shown_file_name("תמונה.png"), "תמונה.png");
}

} // namespace velmo
