#include "messenger/stickers.h"

#include "app/chat/chat_stickers.h"
#include "app/stickers/set_card.h"
#include "app/stickers/sticker_panel.h"
#include "app/stickers/sticker_tiles.h"
#include "app/tests/conversation.h"
#include "app/ui/theme.h"
#include "messenger/files.h"
#include "platform/desktop/gif_writer.h"

#include <fstream>
#include <gmock/gmock.h>

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

QImage drawn(int number, QSize size = {200, 160}) {
    QImage picture(size, QImage::Format_ARGB32);
    picture.fill(QColor::fromHsv(number * 47 % 360, 200, 220));
    return picture;
}

Bytes moving_gif(int number) {
    pictures::GifWriter writer({60, 40}, 1 << 20);
    for (int frame = 0; frame < 3; ++frame)
        writer.add(drawn(number + 50 * frame, {60, 40}), std::chrono::milliseconds(40));
    return writer.finish();
}

struct StickerTest : testing::Test, Conversation {
    TemporaryFolder folder;

    /// Makes a set with this many pictures.
    StickerSet make_set(Messenger& messenger, const std::string& title, int count) {
        const auto place = folder.path() / title;
        std::filesystem::create_directories(place);
        for (int number = 0; number < count; ++number)
            drawn(m_next++).save(QString::fromStdString(place / (std::to_string(number) + ".png")));
        return operations::make_sticker_set(messenger, title, {place}).wait().value();
    }
    std::filesystem::path gif_file() {
        const auto path = folder.path() / (std::to_string(m_next) + ".gif");
        const auto gif = moving_gif(m_next++);
        std::ofstream(path).write(reinterpret_cast<const char*>(gif.data()), std::ssize(gif));
        return path;
    }
    QString tile(const QString& section, const std::string& set, std::size_t place) {
        return "st-" + section + '-' + QString::fromStdString(views::stickers_of(ada(), set)->at(place).sha);
    }
    std::optional<MessageEntry> newest(const Messenger& messenger) {
        const auto page = views::message_page(messenger, chat(), 1).value();
        return page.empty() ? std::nullopt : std::optional(page.front());
    }
    void press(std::initializer_list<Qt::Key> keys) {
        for (const Qt::Key key : keys)
            hand().press_key(key);
        stage().picture();
    }
    void wait_for(const QString& element) {
        stage().wait_until([&] { return stage().shows(element); });
    }

    int m_next = 0;
};

} // namespace

TEST(StickerTiles, AreArrangedInRowsBelowTheirTitle) {
    std::vector<TileRow> rows;
    add_section(rows, "a", "Seven", std::vector<Sticker>(7), 3);
    add_section(rows, "b", "None", {}, 3);
    std::vector<int> counts;
    QStringList headings;
    for (const TileRow& row : rows) {
        counts.push_back(row.count());
        headings += row.heading;
    }
    EXPECT_THAT(counts, ElementsAre(3, 3, 1, 0));
    EXPECT_EQ(headings, QStringList({"Seven", "", "", "None"}));
    EXPECT_FALSE(rows[2].tile(1).isValid());
}

TEST_F(StickerTest, AreSentFromThePanelByKeyboardAlone) {
    const auto dogs = make_set(ada(), "Dogs", 3);
    const auto cats = make_set(ada(), "Cats", 12);
    const auto question = hear("Which one?");
    view().composer()->reply(view().messages()->items().back());

    stage().click("stickers-button");
    wait_for("sticker-grid");
    stage().expect_accessible();
    EXPECT_EQ(stage().focus(), tile(QString::fromStdString(cats.id), cats.id, 0));
    press({Qt::Key_Down, Qt::Key_Right});
    EXPECT_EQ(stage().focus(), tile(QString::fromStdString(cats.id), cats.id, 6));
    press({Qt::Key_Down});
    EXPECT_EQ(stage().focus(), tile(QString::fromStdString(cats.id), cats.id, 11));
    press({Qt::Key_Right});
    EXPECT_EQ(stage().focus(), tile(QString::fromStdString(dogs.id), dogs.id, 0)) << "the next set";
    const auto sent = views::stickers_of(ada(), dogs.id)->at(0).sha;
    press({Qt::Key_Return});
    EXPECT_EQ(stage().focus(), "composer");
    EXPECT_FALSE(stage().shows("sticker-picker"));

    EXPECT_TRUE(eventually([&] { return newest(ben().messenger())->file.has_value(); }));
    const auto received = newest(ben().messenger());
    EXPECT_EQ(received->reply->id, question);
    EXPECT_EQ(received->file->sticker->title, "Dogs");
    EXPECT_EQ(view().composer()->task(), Composer::Writing);

    stage().click("stickers-button");
    wait_for("st-recent-" + QString::fromStdString(sent));
    stage().picture("sticker-panel");
    stage().click("strip-2");
    stage().wait_until([&] { return stage().shows(tile(QString::fromStdString(dogs.id), dogs.id, 2)); });
    press({Qt::Key_Escape});
    EXPECT_EQ(stage().focus(), "composer");
}

TEST_F(StickerTest, TheKeyboardGoesToTheTabInView) {
    const auto cats = make_set(ada(), "Cats", 3);
    operations::add_gif(ada(), gif_file()).wait().value();
    operations::add_gif(ada(), gif_file()).wait().value();
    const auto gif = [&](std::size_t place) {
        return QString::fromStdString("gif-" + views::saved_gifs(ada())->at(place).sha);
    };
    stage().click("stickers-button");
    wait_for("sticker-grid");
    stage().click("sticker-tab-1");
    wait_for(gif(1));
    stage().wait_until([&] { return stage().focus() == gif(0); });
    press({Qt::Key_Right});
    EXPECT_EQ(stage().focus(), gif(1));
    stage().click("sticker-tab-0");
    stage().wait_until([&] { return stage().focus() == tile(QString::fromStdString(cats.id), cats.id, 0); });
    press({Qt::Key_Escape});
    EXPECT_EQ(stage().focus(), "composer");
}

/// The user has to see which sticker has the focus, because Enter would send it.
TEST_F(StickerTest, TheOneAfterARemovedOneShowsThatItHasTheKeyboard) {
    const auto cats = make_set(ada(), "Cats", 3);
    const auto cat = [&](std::size_t place) { return tile(QString::fromStdString(cats.id), cats.id, place); };
    const auto next = cat(2);
    stage().click("stickers-button");
    wait_for("sticker-grid");
    press({Qt::Key_Right, Qt::Key_Menu, Qt::Key_Down, Qt::Key_Return});
    stage().wait_until(
        [&] { return stage().focus() == next && stage().value(next, "visualFocus").toBool(); });
    EXPECT_EQ(views::stickers_of(ada(), cats.id)->size(), 2);
}

TEST_F(StickerTest, GifsAreSavedSentAndRemoved) {
    stage().click("stickers-button");
    wait_for("stickers-import");
    stage().click("sticker-tab-1");
    wait_for("gifs-add-files");
    stage().picture("no-gifs");
    stage().expect_accessible();
    press({Qt::Key_Escape});

    operations::send_file(ben(), chat(), {.content = moving_gif(7), .name = "wave.gif"}).wait().value();
    stage().wait_until([&] {
        const auto message = newest(ada());
        return message && message->file && message->file->state == FileState::Saved;
    });
    const auto picture = QString::fromStdString("pic-" + newest(ada())->file->id);
    wait_for(picture);
    stage().picture();
    stage().click(picture, Qt::RightButton);
    stage().click("menu-gif");
    stage().wait_until([&] { return view().notice() == "Saved to your GIFs."; });

    stage().click("stickers-button"); // reopens as it was left
    const auto gif = QString::fromStdString("gif-" + views::saved_gifs(ada())->at(0).sha);
    wait_for(gif);
    stage().picture("gif-panel");
    stage().click(gif);
    EXPECT_TRUE(eventually([&] { return newest(ben().messenger())->author == ada().account(); }));
    EXPECT_EQ(newest(ben().messenger())->file->mime, "image/gif");

    stage().click("stickers-button");
    wait_for(gif);
    stage().click(gif, Qt::RightButton);
    stage().picture("gif-menu");
    stage().click("gif-remove");
    wait_for("gifs-add-files");
    EXPECT_THAT(views::saved_gifs(ada()).value(), IsEmpty());
    stage().click("sticker-tab-0");
    press({Qt::Key_Escape});
}

TEST_F(StickerTest, TheSetOfAReceivedStickerCanBeAdded) {
    const auto set = make_set(ben(), "Ben's", 8);
    const auto sha = views::stickers_of(ben(), set.id)->at(3).sha;
    const auto sent = operations::send_sticker(ben(), chat(), {}, set.id, sha).wait().value();
    const auto sticker = [&] { return QString::fromStdString("sticker-" + newest(ada())->file->id); };
    stage().wait_until(
        [&] { return newest(ada()) && newest(ada())->id == sent && stage().shows(sticker()); });
    stage().wait_until([&] { return stage().value(sticker(), "loaded").toBool(); });
    stage().picture("sticker");
    stage().click(sticker());
    wait_for("card-add");
    EXPECT_EQ(stage().value("card-subtitle", "text"), "8 stickers");
    stage().expect_accessible();
    stage().picture("set-card");
    stage().click("card-add");
    wait_for("card-remove");
    EXPECT_EQ(stage().value("card-subtitle", "text"), "8 stickers · yours");
    EXPECT_THAT(views::sticker_sets(ada()).value(), SizeIs(1));

    stage().click("card-remove");
    stage().wait_until([&] { return stage().shows("card-explanation"); });
    EXPECT_EQ(stage().value("card-explanation", "text"), "Asking Ben…");
    EXPECT_THAT(views::sticker_sets(ada()).value(), IsEmpty());
    press({Qt::Key_Escape});
    EXPECT_FALSE(stage().shows("set-card"));
}

TEST_F(StickerTest, TheCardTellsHowItsSetArrives) {
    const auto cats = server_folder() / "stickers" / "Cats"; // stands in for the online sticker service
    std::filesystem::create_directories(cats);
    for (const char* name : {"🐱.png", "🐶.png", "🐭.png"})
        drawn(m_next++).save(QString::fromStdString(cats / name));
    std::ofstream(cats / "moving.tgs") << "none that stands still";
    std::ofstream(cats / "broken.png") << "none at all";
    const auto set = operations::import_sticker_set(ben(), "Cats").wait().value().set;
    const auto sha = views::stickers_of(ben(), set.id)->at(0).sha;
    const auto sent = operations::send_sticker(ben(), chat(), {}, set.id, sha).wait().value();
    stage().wait_until([&] { return newest(ada()) && newest(ada())->id == sent; });
    const auto sticker = QString::fromStdString("sticker-" + newest(ada())->file->id);
    stage().wait_until([&] { return stage().shows(sticker) && stage().value(sticker, "loaded").toBool(); });
    // So that the set can't arrive complete.
    ASSERT_TRUE(ben()->state().store->write(
        [](sqlite::Connection& db) { return db.run("UPDATE sticker SET data = x'00'"); }));
    ben().close();
    stage().wait_until([&] { return !ada().state().presence.is_online(ben().account()); });

    const auto explained = [&](const QString& text) {
        stage().wait_until([&] { return stage().value("card-explanation", "text") == text; });
        stage().expect_accessible();
        for (const bool dark : {true, false}) {
            theme().set_dark(dark);
            stage().picture("set-card-" + text.section(' ', 0, 0) + (dark ? "-dark" : ""));
        }
    };
    stage().click(sticker);
    explained("Nobody who has it is online. It comes when Ben is.");
    EXPECT_EQ(stage().value("card-subtitle", "text"), "t.me/addstickers/cats");
    EXPECT_TRUE(stage().shows("card-telegram"));
    ada().state().emit(events::StickerFetch{set.id, events::StickerFetch::State::Downloading, 0.5});
    explained("Getting it from Ben…");
    EXPECT_FALSE(stage().shows("card-telegram"));

    ben().open();
    ben()->start();
    explained("It didn't come whole.");
    stage().click("card-again");
    explained("Asking Ben…");
    ada().state().emit(events::StickerFetch{set.id, events::StickerFetch::State::Failed, 0});
    stage().wait_until([&] { return stage().shows("card-telegram"); });
    stage().click("card-telegram");
    wait_for("card-grid");
    EXPECT_EQ(stage().value("card-subtitle", "text"),
              "3 stickers · yours · 1 animated or video left out · 1 didn't come");
    stage().picture("set-card-yours");
    press({Qt::Key_Escape});
}

TEST_F(StickerTest, ThePageManagesWhatIsThere) {
    const auto dogs = make_set(ada(), "Dogs", 2);
    const auto cats = make_set(ada(), "Cats", 3);
    operations::add_gif(ada(), gif_file()).wait().value();
    view().home().openPage(Home::Stickers);
    const auto row = [](const StickerSet& set) { return "set-" + QString::fromStdString(set.id); };
    const auto titles = [&] {
        std::vector<std::string> titles;
        for (const auto& set : views::sticker_sets(ada()).value())
            titles.push_back(set.title);
        return titles;
    };
    wait_for(row(cats));
    stage().expect_accessible();
    theme().set_dark(true);
    stage().picture("stickers-page-dark");
    theme().set_dark(false);
    stage().picture("stickers-page");

    stage().click(row(dogs), Qt::RightButton);
    stage().click("set-up");
    stage().wait_until([&] { return titles() == std::vector<std::string>{"Dogs", "Cats"}; });
    stage().click(row(cats), Qt::RightButton);
    stage().click("set-rename");
    wait_for("set-title");
    hand().type("Kittens");
    press({Qt::Key_Return});
    stage().wait_until([&] { return titles() == std::vector<std::string>{"Dogs", "Kittens"}; });
    stage().click("set-rm-" + QString::fromStdString(dogs.id));
    stage().wait_until([&] { return titles() == std::vector<std::string>{"Kittens"}; });

    stage().click("gifs-remove-all");
    stage().click("dialog-confirm");
    stage().wait_until([&] { return stage().value("gif-count", "text") == "0"; });

    stage().click("set-links");
    hand().type("t.me/addstickers/Owls, t.me/addstickers/None");
    EXPECT_EQ(stage().value("get-sets", "text"), "Get 2 Sets");
    press({Qt::Key_Return});
    stage().wait_until([&] { return !stage().value("stickers-status", "text").toString().contains("…"); });
    EXPECT_EQ(stage().value("stickers-status", "text"), "Telegram has no sticker set called “Owls”. "
                                                        "Telegram has no sticker set called “None”.");
}

} // namespace velmo
