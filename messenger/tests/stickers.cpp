#include "messenger/stickers.h"

#include "messenger/messages.h"
#include "messenger/stickers/gifs.h"
#include "messenger/stickers/pack.h"
#include "messenger/stickers/sets.h"
#include "messenger/tests/chat_test.h"

#include <fstream>
#include <future>
#include <set>

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Bytes bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

/// A GIF that consists only of its header. The number distinguishes it from others.
Bytes gif(int number, int frames = 1) {
    auto picture = bytes({'G', 'I', 'F', '8', '9', 'a', 4, 0, 3, 0, 0, 0, 0});
    for (int frame = 0; frame < frames; ++frame)
        for (int value : {0x2c, 0, 0, 0, 0, 4, 0, 3, 0, 0, 2, 1, number % 256, 0})
            picture.push_back(static_cast<std::uint8_t>(value));
    picture.push_back(static_cast<std::uint8_t>(number / 256));
    return picture;
}

TEST(PictureInfo, TellsTypeSizeAndWhetherItMoves) {
    const Bytes png = bytes({0x89, 'P', 'N', 'G', 13, 10, 26, 10, 0, 0, 0, 13, 'I', 'H', 'D', 'R', 0,
                             0,    2,   0,   0,   0,  1,  4,  8,  6, 0, 0, 0,  0,   0,   0,   0});
    auto moving_png = png;
    for (const int value : std::initializer_list<int>{0, 0, 0, 8, 'a', 'c', 'T', 'L', 0, 0, 0, 2})
        moving_png.push_back(static_cast<std::uint8_t>(value));
    const Bytes jpeg =
        bytes({0xff, 0xd8, 0xff, 0xe0, 0, 4, 0, 0, 0xff, 0xc2, 0, 11, 8, 0, 30, 0, 40, 3, 0, 0});
    const Bytes webp = bytes({'R', 'I', 'F', 'F', 0, 0, 0, 0, 'W', 'E', 'B', 'P', 'V', 'P', '8',
                              'X', 10,  0,   0,   0, 2, 0, 0, 0,   99,  0,   0,   49,  0,   0});
    struct {
        Bytes picture;
        std::string_view mime;
        int width, height;
        bool animated;
    } const cases[] = {
        {png, "image/png", 512, 260, false}, {moving_png, "image/png", 512, 260, true},
        {jpeg, "image/jpeg", 40, 30, false}, {webp, "image/webp", 100, 50, false},
        {gif(1), "image/gif", 4, 3, false},  {gif(1, 2), "image/gif", 4, 3, true},
    };
    for (const auto& [picture, mime, width, height, animated] : cases) {
        const auto info = stickers::look_at(picture);
        ASSERT_TRUE(info) << mime;
        EXPECT_EQ(info->mime, mime);
        EXPECT_EQ(info->width, width) << mime;
        EXPECT_EQ(info->height, height) << mime;
        EXPECT_EQ(info->animated, animated) << mime;
        // Truncating it anywhere must not crash the program.
        for (std::size_t length = 0; length < picture.size(); ++length)
            stickers::look_at(ByteView(picture).first(length));
    }
    EXPECT_FALSE(stickers::look_at(bytes({'B', 'M', 1, 2, 3, 4})));
    EXPECT_FALSE(stickers::look_at(ByteView(png).first(20)));
}

TEST(StickerSetNames, AreFoundInLinksOrByThemselves) {
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"see (https://t.me/addstickers/Cats_2), and words", {"Cats_2"}},
        {"TG://AddEmoji/?x=1&set=Dogs#top", {"Dogs"}},
        {"HTTPS://me@WWW.T.ME:443/addemoji/Owls?x", {"Owls"}},
        {"Cats; dogs,cats\nbirds", {"Cats", "dogs", "birds"}},
        {"https://example.org/addstickers/Cats", {}},
        {"t.me//addstickers/Cats tg://addstickers?Set=Cats", {}},
        {std::string(65, 'a') + " a-b ö", {}},
    };
    for (const auto& [text, names] : cases)
        EXPECT_EQ(views::sticker_set_names(text), names) << text;
}

struct StickerTest : ChatTest {
    MessengerState& state() const { return ada->state(); }
    Result<StickerSet> store(const std::string& id, const std::vector<int>& pictures, stickers::Origin origin,
                             const std::string& title = "Set") const {
        std::vector<Bytes> content;
        content.reserve(pictures.size());
        for (const int number : pictures)
            content.push_back(number < 0 ? bytes({1, 2, 3}) : gif(number));
        std::vector<stickers::NewSticker> stickers;
        stickers.reserve(content.size());
        for (const auto& picture : content)
            stickers.push_back({.picture = picture, .emoji = "🐱"});
        return stickers::store(state(), id, title, stickers, origin);
    }
    std::vector<std::string> titles() const {
        std::vector<std::string> titles;
        for (const auto& set : views::sticker_sets(ada).value())
            titles.push_back(set.title);
        return titles;
    }
};

TEST_F(StickerTest, SetsAreStoredWholeAndInOrder) {
    using enum stickers::Origin;
    EXPECT_EQ(store("x:short", {1}, User).error(), MessengerError::NotAllowed);
    EXPECT_EQ(store("tg:cats", {-1}, User).error(), MessengerError::Empty);
    EXPECT_EQ(store("tg:cats", {1, -1, 2, 1}, User, " Cats\n2 ")->count, 2);
    ASSERT_TRUE(store("tg:dogs", {3}, User, " "));
    EXPECT_THAT(titles(), ElementsAre("Stickers", "Cats 2")); // the latest first
    EXPECT_EQ(views::stickers_of(ada, "tg:cats")->at(0).emoji, "🐱");

    // A set from a peer keeps the title that the user knows, and a new one is only kept temporarily.
    ASSERT_TRUE(store("tg:cats", {4}, Peer, "Other"));
    ASSERT_TRUE(store("tg:owls", {5}, Peer, "Owls"));
    EXPECT_THAT(titles(), ElementsAre("Stickers", "Cats 2"));
    EXPECT_EQ(views::sticker_set(ada, "tg:cats")->count, 1);
    ASSERT_TRUE(views::sticker_set(ada, "tg:owls"));
    for (int number = 0; number < 12; ++number)
        ASSERT_TRUE(store("tg:visitor" + std::to_string(number), {number}, Peer));
    EXPECT_FALSE(views::sticker_set(ada, "tg:owls"));

    ASSERT_TRUE(stickers::remove(state(), "tg:cats"));
    ASSERT_TRUE(stickers::tidy(state()));
    EXPECT_THAT(titles(), ElementsAre("Stickers"));
    EXPECT_THAT(ada.find<std::string>("SELECT sha FROM sticker WHERE \"set\" IN ('tg:cats', 'tg:owls')"),
                IsEmpty());
}

TEST_F(StickerTest, ASetIsReplacedWholeOrNotAtAll) {
    const auto large = [](int number) {
        auto picture = gif(number);
        picture.resize(800'000); // so that a set takes several transactions
        return picture;
    };
    const auto store_large = [&](int first) {
        std::vector<Bytes> content;
        for (int number = first; number < first + 12; ++number)
            content.push_back(large(number));
        const std::vector<stickers::NewSticker> stickers(content.begin(), content.end());
        return stickers::store(state(), "tg:cats", "Cats", stickers, stickers::Origin::User);
    };
    const auto shown = [&] {
        std::vector<std::string> shown;
        for (const auto& sticker : views::stickers_of(ada, "tg:cats").value())
            shown.push_back(sticker.sha);
        return shown;
    };
    ASSERT_TRUE(store_large(0));
    const auto before = shown();
    auto replaced = std::async(std::launch::async, [&] { return store_large(6); });
    // What can be read at any moment is what would be left after a kill.
    std::set<std::vector<std::string>> seen;
    while (replaced.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        seen.insert(shown());
    ASSERT_TRUE(replaced.get());
    seen.insert(shown());
    EXPECT_EQ(shown().size(), 12);
    seen.erase(before);
    EXPECT_THAT(seen, ElementsAre(shown()));
    EXPECT_THAT(ada.find<std::string>("SELECT sha FROM sticker"), testing::SizeIs(12));

    const auto rows = [&] { return ada.find<std::int64_t>("SELECT rowid FROM sticker ORDER BY rowid"); };
    const auto written = rows();
    ASSERT_TRUE(store_large(6)); // storing the same again writes nothing
    EXPECT_EQ(rows(), written);
}

TEST_F(StickerTest, AnImportSkipsMovingAndDamagedStickers) {
    const auto cats = folder.path() / "stickers" / "Cats";
    std::filesystem::create_directories(cats);
    for (const auto& [name, picture] :
         {std::pair("🐱.gif", gif(1)), std::pair("🐈.gif", gif(2)), std::pair("x.gif", bytes({1, 2, 3})),
          std::pair("moving.tgs", gif(3))})
        std::ofstream(cats / name).write(reinterpret_cast<const char*>(picture.data()), std::ssize(picture));
    EXPECT_EQ(operations::import_sticker_set(ada, "Cats").wait().error(),
              MessengerError(TelegramError::Unavailable));
    start(ada);
    const auto imported = operations::import_sticker_set(ada, "Cats").wait();
    ASSERT_TRUE(imported) << imported.error().message();
    EXPECT_EQ(imported->set, (StickerSet{.id = "tg:cats", .title = "Cats", .added = true, .count = 2}));
    EXPECT_EQ(imported->skipped, 1);
    EXPECT_EQ(imported->failed, 1);
    EXPECT_EQ(operations::import_sticker_set(ada, "Dogs").wait().error(),
              MessengerError(TelegramError::NotFound));

    const auto own = operations::make_sticker_set(ada, "Own", {cats}).wait();
    ASSERT_TRUE(own) << own.error().message();
    EXPECT_EQ(own->count, 3); // the type of its pictures is determined by their content, not their names
    EXPECT_EQ(operations::make_sticker_set(ada, "", {cats / "x.gif"}).wait().error(), MessengerError::Empty);
}

TEST_F(StickerTest, TheSetOfAStickerComesFromItsSender) {
    ASSERT_TRUE(store("tg:cats", {1, 2, 3}, stickers::Origin::User, "Cats"));
    start(ada);
    start(ben);
    ada.expect<events::Presence>();
    const auto sent = operations::send_sticker(ada, chat, {}, "tg:cats", stickers::name_of(gif(2))).wait();
    ASSERT_TRUE(sent) << sent.error().message();
    EXPECT_EQ(views::recent_stickers(ada)->size(), 1);
    ASSERT_TRUE(eventually([&] { return views::message(ben.messenger(), *sent).has_value(); }));

    EXPECT_EQ(operations::request_sticker_set(ben, *sent).wait(), "tg:cats");
    ben.expect<events::StickerFetch>(
        [](auto& event) { return event.state == events::StickerFetch::State::Stored; });
    const auto set = views::sticker_set(ben, "tg:cats");
    EXPECT_EQ(set, (StickerSet{.id = "tg:cats", .title = "Cats", .added = false, .count = 3}));
    ASSERT_TRUE(operations::add_sticker_set(ben, "tg:cats").wait());
    EXPECT_EQ(views::sticker_sets(ben)->size(), 1);
    EXPECT_THAT(ben.find<std::string>("SELECT id FROM file WHERE kind = 'stickers'"), IsEmpty());

    const auto text = send(ada, "no sticker");
    EXPECT_EQ(operations::request_sticker_set(ada, text).wait().error(), MessengerError::UnknownMessage);
}

TEST_F(StickerTest, OnePackIsOfferedToSeveralPeople) {
    User eva(server->url());
    introduce(ada, eva);
    ASSERT_TRUE(store("tg:cats", {1, 2}, stickers::Origin::User, "Cats"));
    for (User* user : {&ada, &ben, &eva})
        start(*user);
    const auto send_to = [&](const User& user) {
        const auto direct = state().direct_conversation(user.account());
        const auto sent =
            operations::send_sticker(ada, direct, {}, "tg:cats", stickers::name_of(gif(1))).wait();
        EXPECT_TRUE(eventually([&] { return views::message(user.messenger(), *sent).has_value(); }));
        return *sent;
    };
    const auto fetch = [&](User& user, const std::string& message) {
        EXPECT_TRUE(eventually([&] { return user->state().presence.is_online(ada.account()); }));
        EXPECT_TRUE(operations::request_sticker_set(user, message).wait());
        user.expect<events::StickerFetch>([](auto& event) {
            return event.state == events::StickerFetch::State::Stored ||
                   event.state == events::StickerFetch::State::Failed;
        });
        const auto set = views::sticker_set(user, "tg:cats");
        return set ? set->count : 0;
    };
    const auto to_ben = send_to(ben);
    const auto to_eva = send_to(eva);
    EXPECT_EQ(fetch(ben, to_ben), 2);
    ASSERT_TRUE(state().store->write([](sqlite::Connection& db) { // reading them again would find nothing
        return db.run("UPDATE sticker SET data = x'00'");
    }));
    EXPECT_EQ(fetch(eva, to_eva), 2);
}

TEST(StickerPack, IsReadOnlyAsFarAsItHolds) {
    const Bytes cat = gif(1);
    const Bytes other = gif(2);
    const stickers::Pack pack{
        .id = "tg:cats", .title = "Cats", .stickers = {{.picture = cat, .emoji = "🐱"}, {.picture = other}}};
    const auto file = stickers::write_pack(pack);
    const auto read = stickers::read_pack(file);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->id, pack.id);
    ASSERT_EQ(read->stickers.size(), 2);
    EXPECT_TRUE(std::ranges::equal(read->stickers[0].picture, cat));
    EXPECT_EQ(read->stickers[0].emoji, "🐱");

    // The manifest may be a list, and so may its stickers.
    const auto listed = fmt::format(R"(["tg:cats","Cats",[["{}",null,"image/gif",1,1,{}]]])",
                                    stickers::name_of(other), other.size());
    Bytes other_file(file.begin(), file.begin() + 9);
    other_file.insert(other_file.end(), {0, 0, 0, static_cast<std::uint8_t>(listed.size())});
    other_file.insert(other_file.end(), listed.begin(), listed.end());
    other_file.insert(other_file.end(), other.begin(), other.end());
    const auto same = stickers::read_pack(other_file);
    ASSERT_TRUE(same);
    EXPECT_EQ(same->title, "Cats");
    EXPECT_EQ(same->stickers.size(), 1);

    const auto cut = stickers::read_pack(ByteView(file).first(file.size() - 1));
    EXPECT_EQ(cut->stickers.size(), 1);
    auto changed = file;
    changed.back() ^= 1; // no longer the picture that the manifest describes
    EXPECT_EQ(stickers::read_pack(changed)->stickers.size(), 1);
    changed = file;
    changed[9] = 0xff; // a manifest larger than the file
    EXPECT_FALSE(stickers::read_pack(changed));
    EXPECT_FALSE(stickers::read_pack(ByteView(file).first(13)));
}

TEST_F(StickerTest, HidesAndRemovesSetsThatWerentFinished) {
    ASSERT_TRUE(store("tg:cats", {1, 2}, stickers::Origin::User));
    ASSERT_TRUE(state().store->write([](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(db.run("INSERT INTO stickerSet(id, title, createdAt, updatedAt) "
                   "VALUES ('tg:cats new', '', 1, 9223372036854775807)"));
        TRY(db.run("INSERT INTO sticker(\"set\", sha, position, mime, w, h, data) "
                   "VALUES ('tg:cats new', 'x', 0, '', 1, 1, x'00')"));
        return {};
    }));
    ASSERT_TRUE(stickers::tidy(state())); // it may still be in the process of being written
    EXPECT_THAT(ada.find<std::string>("SELECT sha FROM sticker"), testing::SizeIs(3));
    ASSERT_TRUE(stickers::give_up_unfinished(state()));
    ASSERT_TRUE(stickers::tidy(state()));
    EXPECT_THAT(ada.find<std::string>("SELECT sha FROM sticker"), testing::SizeIs(2));
    EXPECT_EQ(views::sticker_set(ada, "tg:cats")->count, 2);
    ASSERT_TRUE(stickers::remove(state(), "tg:cats"));
    ASSERT_TRUE(stickers::tidy(state()));
    EXPECT_THAT(ada.find<std::string>("SELECT id FROM stickerSet"), IsEmpty());
}

TEST_F(StickerTest, GifsAreKeptWithTheLatestFirst) {
    const auto save = [&](const Bytes& picture) {
        return state().store->write([&](sqlite::Connection& db) { return gifs::save(db, picture); }).value();
    };
    EXPECT_FALSE(save(bytes({1, 2, 3})));
    for (int number = 0; number < 502; ++number)
        ASSERT_TRUE(save(gif(number)));
    ASSERT_TRUE(save(gif(400)));
    const auto saved = views::saved_gifs(ada).value();
    EXPECT_EQ(saved.size(), 500);
    EXPECT_EQ(saved.at(0).sha, stickers::name_of(gif(400)));
    EXPECT_FALSE(views::has_gif(ada, stickers::name_of(gif(1))));

    ASSERT_TRUE(gifs::remove_all(state()));
    EXPECT_THAT(views::saved_gifs(ada).value(), IsEmpty());
    ASSERT_TRUE(save(gif(7)));
    EXPECT_TRUE(views::has_gif(ada, stickers::name_of(gif(7))));
}

/// Reading a picture takes a moment, during which the user continues to write.
TEST_F(StickerTest, StickersKeepTheirPlaceBetweenTexts) {
    const Bytes picture = gif(1);
    const auto name = stickers::name_of(picture);
    ASSERT_TRUE(operations::keep_gif(ada, picture).wait().value());
    ASSERT_TRUE(store("x:0123456789abcdef", {1}, stickers::Origin::User));
    auto sent = operations::send_gif(ada, chat, {}, name);
    const auto first = send(ada, "Look!");
    auto also_sent = operations::send_sticker(ada, chat, {}, "x:0123456789abcdef", name);
    const auto second = send(ada, "And that!");
    EXPECT_THAT(
        ada.find<std::string>("SELECT id FROM message ORDER BY ts, id"),
        ElementsAre(std::move(sent).wait().value(), first, std::move(also_sent).wait().value(), second));
}

} // namespace
} // namespace velmo
