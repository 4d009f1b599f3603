#include "messenger/notes.h"

#include "messenger/intake/note_merges.h"
#include "messenger/notes/live_note.h"
#include "messenger/notes/live_notes.h"
#include "messenger/notes/merge.h"
#include "messenger/notes/session.h"
#include "messenger/tests/chat_test.h"
#include "messenger/tests/group_test.h"

#include <ctime>
#include <future>
#include <numeric>
#include <random>
#include <set>

namespace velmo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

/// A note on a person's screen: a text field that takes in what others write, and reports what the user
/// types.
class Field {
public:
    Field(User& user, const std::string& chat)
        : m_user(&user), m_note(OpenNote::open(user, chat).value()), m_text(m_note->text()) {}

    const std::u16string& text() {
        if (const auto theirs = m_note->take_edit())
            m_text = theirs->apply(m_text).value();
        return m_text;
    }
    bool shows(std::u16string_view wanted) {
        return eventually([&] { return text() == wanted; });
    }
    void write(std::u16string text) {
        const auto typed = textop::diff(m_text, text);
        ASSERT_TRUE(m_note->edit(typed));
        m_text = std::move(text);
    }
    void append(std::u16string_view words) { write(m_text + std::u16string(words)); }

    OpenNote& note() const { return *m_note; }
    User& user() const { return *m_user; }

private:
    User* m_user;
    std::unique_ptr<OpenNote> m_note;
    std::u16string m_text;
};

struct NoteTest : ChatTest {
    static std::vector<std::string> stored(const User& user) {
        return user.find<std::string>("SELECT text FROM sharedNote");
    }
    static bool keeps(const User& user, const std::string& text) {
        return eventually([&] { return stored(user) == std::vector{text}; });
    }
    /// Opens the note as this person, writes the text and closes it.
    void leave_text(User& user, std::u16string text) const {
        Field field(user, chat);
        if (user->link_state() == LinkState::Online)
            ASSERT_TRUE(eventually([&] { return field.note().connected(); }));
        field.text();
        field.write(std::move(text));
    }
};

// While Ben is offline, the server only keeps short notes for him.
TEST_F(NoteTest, AShortNoteDoesNotWaitBehindTheLongOneThatItReplaces) {
    start(ada);
    leave_text(ada, std::u16string(30'000, u'a'));
    ASSERT_TRUE(eventually([&] { return waiting_of(ada) == std::vector<std::string>{"note"}; }));
    const auto message = send(ada, "hello"); // queued after the note
    ASSERT_TRUE(eventually([&] { return status_of(ada, message) == "sent"; }));
    EXPECT_THAT(waiting_of(ada), ElementsAre("note"));
    leave_text(ada, u"short");
    EXPECT_TRUE(eventually([&] { return waiting_of(ada).empty(); }));
}

TEST_F(NoteTest, TwoWriteAtOnceAndSeeEachOther) {
    start(ada);
    start(ben);
    Field adas(ada, chat), bens(ben, chat);
    ASSERT_TRUE(
        eventually([&] { return adas.note().people().size() == 1 && !bens.note().people().empty(); }));
    // Both write before they receive the other's words.
    adas.write(u"one ");
    bens.write(u"two ");
    ASSERT_TRUE(eventually([&] { return adas.text().size() == 8 && adas.text() == bens.text(); }));

    adas.note().select(4, 4);
    ASSERT_TRUE(eventually(
        [&] { return bens.note().people().at(0).selection == std::pair<std::int64_t, std::int64_t>(4, 4); }));
    bens.write(u"new " + bens.text());
    EXPECT_EQ(bens.note().people().at(0).selection->first, 8); // the caret moves with the text
    EXPECT_EQ(bens.note().people().at(0).account, ada.account());

    EXPECT_EQ(
        adas.note().edit(textop::diff(adas.text(), std::u16string(OpenNote::longest + 1, u'x'))).error(),
        MessengerError::TooMany);
}

/// What people write while apart reaches the others, whether or not they have the note open.
TEST_F(NoteTest, NothingWrittenApartGoesMissing) {
    start(ada);
    start(ben);
    leave_text(ada, u"plan ");
    ASSERT_TRUE(keeps(ben, "plan ")); // although Ben hasn't opened the note

    // Ada writes offline and closes the note, while Ben has it open and continues. Then she opens it again,
    // or doesn't.
    for (const auto& [opens, adas_word, bens_word] :
         {std::tuple(true, "adas ", "bens "), std::tuple(false, "more ", "words ")}) {
        ASSERT_TRUE(eventually([&] { return stored(ada) == stored(ben); }))
            << stored(ada).at(0) << "| " << stored(ben).at(0);
        const auto text = stored(ada).at(0);
        ada->stop();
        leave_text(ada, textop::string_to_utf16(text + adas_word));
        ASSERT_TRUE(keeps(ada, text + adas_word));
        Field bens(ben, chat);
        ASSERT_TRUE(eventually([&] { return bens.note().connected(); }));
        bens.append(textop::string_to_utf16(bens_word));
        ASSERT_TRUE(keeps(ben, text + bens_word));
        start(ada);
        const auto adas = opens ? std::make_unique<Field>(ada, chat) : nullptr;
        EXPECT_TRUE(eventually([&] {
            return bens.text().size() == (text + adas_word + bens_word).size() &&
                   (!opens || adas->text() == bens.text());
        })) << textop::utf16_to_string(bens.text())
            << "| " << (opens ? textop::utf16_to_string(adas->text()) : stored(ada).at(0));
    }

    // Ben's velmo is killed after he has paused typing.
    ASSERT_TRUE(eventually([&] { return stored(ada) == stored(ben) && stored(ada).at(0).size() == 26; }));
    const auto before = stored(ada).at(0);
    {
        Field bens(ben, chat);
        ASSERT_TRUE(eventually([&] { return bens.note().connected(); }));
        ben->stop();
        bens.append(u"late ");
        ASSERT_TRUE(keeps(ben, before + "late "));
        ben.close();
    }
    ben.open();
    start(ben);
    EXPECT_TRUE(keeps(ada, before + "late "));
}

/// The note is closed while the disk is busy, and when somebody's copy has just arrived.
TEST_F(NoteTest, ClosingLosesNothing) {
    std::promise<void> busy, free;
    const auto writer = std::async(std::launch::async, [&] {
        return ada->state().store->write([&](sqlite::Connection&) -> sqlite::Result<void> {
            busy.set_value();
            free.get_future().wait();
            return {};
        });
    });
    busy.get_future().wait();
    Field(ada, chat).append(u"adas ");
    EXPECT_EQ(Field(ada, chat).text(), u"adas ");
    free.set_value();
    ASSERT_TRUE(keeps(ada, "adas "));

    start(ben);
    {
        Field bens(ben, chat);
        start(ada);
        ASSERT_TRUE(keeps(ben, "adas "));
        bens.append(u"bens ");
    }
    EXPECT_TRUE(eventually([&] {
        const auto text = stored(ben).at(0);
        return text.contains("adas ") && text.contains("bens ");
    }));
}

TEST_F(NoteTest, AnEmptyOrOldTextReplacesNothing) {
    start(ada);
    start(ben);
    leave_text(ada, u"one two ");
    ASSERT_TRUE(keeps(ben, "one two "));
    // This is the state of somebody who has just joined, or whose PC was asleep while others wrote.
    for (const std::string old : {"", "one "}) {
        ASSERT_TRUE(ben->state().store->write([&](sqlite::Connection& db) {
            return db.run("UPDATE sharedNote SET text = ?1, common = ?1, updatedAt = 1", old);
        }));
        Field bens(ben, chat);
        ASSERT_TRUE(eventually([&] { return bens.note().connected(); }));
        Field adas(ada, chat);
        EXPECT_TRUE(bens.shows(u"one two ")) << old;
        EXPECT_TRUE(adas.shows(u"one two ")) << old;
    }
}

/// The text was written by somebody whose clock was ahead.
TEST_F(NoteTest, WhatIsMadeOfATextIsNewerThanIt) {
    start(ada);
    start(ben);
    leave_text(ada, u"one ");
    ASSERT_TRUE(keeps(ben, "one "));
    for (const auto* user : {&ada, &ben})
        ASSERT_TRUE((*user)->state().store->write([&](sqlite::Connection& db) {
            return db.run("UPDATE sharedNote SET updatedAt = updatedAt + 3600000");
        }));
    leave_text(ada, u"one two ");
    EXPECT_TRUE(keeps(ben, "one two "));
}

/// The server has greeted the program, but doesn't accept frames yet.
TEST_F(NoteTest, OpenedWhileTheLinkComesUpItIsJoined) {
    server->hooks().delay_frames(200ms);
    ada->start();
    ASSERT_TRUE(eventually([&] { return ada->state().net.session_nonce().has_value(); }));
    ASSERT_NE(ada->link_state(), LinkState::Online);
    const Field adas(ada, chat);
    EXPECT_TRUE(eventually([&] { return adas.note().connected(); }));
}

/// Otherwise the server would keep the old text, and show Ada as present.
TEST_F(NoteTest, ClosedBeforeTheServerAnswersItIsLeft) {
    start(ada);
    start(ben);
    server->hooks().delay_frames(200ms);
    Field(ada, chat);
    server->hooks().delay_frames(0ms);
    const Field bens(ben, chat);
    ASSERT_TRUE(eventually([&] { return bens.note().connected(); }));
    EXPECT_TRUE(eventually([&] { return bens.note().people().empty(); }));
}

/// The first answer is about a text that the server has forgotten by then.
TEST_F(NoteTest, OpenedAgainBeforeTheServerAnswersItWaitsForItsOwnAnswer) {
    start(ada);
    start(ben);
    leave_text(ada, u"milk bread tea ");
    ASSERT_TRUE(keeps(ada, "milk bread tea "));
    server->hooks().delay_frames(200ms);
    // Same length as before, so that the server can't tell the difference.
    Field(ada, chat).write(u"bread tea nuts ");
    const Field adas(ada, chat);
    ASSERT_TRUE(eventually([&] { return adas.note().connected(); }));
    server->hooks().delay_frames(0ms);
    ASSERT_TRUE(keeps(ben, "bread tea nuts "));
    Field bens(ben, chat);
    ASSERT_TRUE(eventually([&] { return bens.note().connected(); }));
    EXPECT_EQ(bens.text(), u"bread tea nuts ");
}

/// The copies wait on the server while Ada is offline with the note open, as on a sleeping laptop.
TEST_F(NoteTest, OfSeveralCopiesTheLastCounts) {
    start(ada);
    start(ben);
    leave_text(ada, u"milk ");
    ASSERT_TRUE(keeps(ben, "milk "));
    ada->stop();
    Field adas(ada, chat);
    for (const std::string text : {"milk tea ", "milk bread ", "milk tea ", "milk nuts "}) {
        leave_text(ben, textop::string_to_utf16(text));
        ASSERT_TRUE(eventually([&] {
            return ben.find<std::string>("SELECT text FROM sharedNote WHERE NOT unsent") ==
                       std::vector{text} &&
                   waiting_of(ben).empty();
        }));
    }
    start(ada);
    EXPECT_TRUE(adas.shows(u"milk nuts ")) << textop::utf16_to_string(adas.text());
}

/// All worker threads are busy when the answer arrives, as when files are being read.
TEST_F(NoteTest, OpenedAgainWhileAnAnswerWaitsToBeTakenInItConnects) {
    start(ada);
    std::promise<void> done;
    const auto end = done.get_future().share();
    for (int thread = 0; thread < 4; ++thread)
        asio::post(ada->state().workers, [end] { end.wait(); });
    {
        const Field left(ada, chat);
        std::this_thread::sleep_for(500ms);
    }
    ASSERT_TRUE(eventually([&] { return !ada->state().notes.of(chat); }));
    const Field adas(ada, chat);
    done.set_value();
    EXPECT_TRUE(eventually([&] { return adas.note().connected(); }));
}

/// Ada and Ben never have the note open at the same time.
TEST_F(NoteTest, WhatIsDeletedApartStaysDeleted) {
    start(ada);
    start(ben);
    leave_text(ada, u"milk bread tea ");
    ASSERT_TRUE(keeps(ben, "milk bread tea "));
    leave_text(ben, u"milk br tea ");
    EXPECT_TRUE(keeps(ada, "milk br tea "));
    leave_text(ada, u"tea ");
    EXPECT_TRUE(keeps(ben, "tea "));
    EXPECT_TRUE(eventually([&] { return ada.find<int>("SELECT 1 FROM outbox").empty(); }));
    EXPECT_THAT(stored(ada), ElementsAre("tea "));
}

/// Ada has the note open all the time, while Ben writes offline.
TEST_F(NoteTest, CopiesDeleteWhatTheirWriterDeleted) {
    start(ada);
    Field adas(ada, chat);
    adas.append(u"adas ");
    for (const std::u16string text : {u"milk ", u"milk tea ", u"tea ", u""}) {
        const bool has_adas = Field(ben, chat).text().contains(u"adas "); // if her answer arrived quickly
        leave_text(ben, (has_adas ? u"adas " : u"") + text);
        start(ben);
        EXPECT_TRUE(eventually([&] { return adas.text().size() == text.size() + 5; }))
            << textop::utf16_to_string(adas.text());
        ben->stop();
    }
    EXPECT_EQ(adas.text(), u"adas ");
}

TEST_F(NoteTest, ALongNoteArrivesWhole) {
    start(ada);
    start(ben);
    std::u16string text;
    while (text.size() < 99'000)
        text += u"много слов " + textop::string_to_utf16(std::to_string(text.size())) + u"\n";
    leave_text(ada, text);
    Field adas(ada, chat), bens(ben, chat);
    EXPECT_TRUE(bens.shows(text));
    bens.append(u"end");
    EXPECT_TRUE(adas.shows(text + u"end"));
}

/// Two PCs merged the same words at the same time, and in another order.
TEST(NoteMerge, TakesNothingFromACopyThatBringsNothing) {
    const auto merged =
        notes::merge({.mine = u"plan adas bens ", .common = u"plan "},
                     {.writer = "ada", .text = u"plan bens adas ", .before = u"plan bens ", .sure = true});
    EXPECT_EQ(merged.text, u"plan adas bens ");
}

struct NoteSession : testing::Test {
    notes::Session session{"pad", "abc", "abc"};

    static json::Object frame(std::string_view text) { return json::parse_object(text).value(); }
    /// The server has the same text, and Ben has it open too.
    void connect() {
        std::ignore = session.join();
        const auto arrival = notes::arrival(
            frame(R"({"t":"pad","pad":"pad","text":"abc","rev":1,"people":[{"s":"2","a":"ben"}]})"));
        const auto versions = session.versions();
        session.load(versions, *arrival, notes::merge(versions, *arrival), "ada");
    }
};

TEST_F(NoteSession, TellsACaretAgainThatAnEditMayHaveMet) {
    connect();
    notes::Session::Frames frames;
    session.select({1, 3}, frames);
    EXPECT_EQ(frames.size(), 1);
    EXPECT_TRUE(session.repeat_selection().empty());

    // The server may have had this edit before it heard of the selection.
    session.take(frame(R"({"t":"pad-op","pad":"pad","rev":2,"op":["x",3]})"), "ada");
    const auto again = session.repeat_selection();
    ASSERT_EQ(again.size(), 1);
    EXPECT_EQ(json::write(*again.front().find("sel")), "[2,4]");
    EXPECT_TRUE(session.repeat_selection().empty());
}

/// It would keep the text for each of them, and go through all of these when it joins.
TEST_F(NoteSession, AServerThatNamesManyPeopleFillsNoMemory) {
    connect();
    json::Array people;
    for (int i = 0; i < 500; ++i) {
        const auto name = std::to_string(i);
        people.emplace_back(json::Object{{"s", name}, {"a", name}});
        session.take({{"t", "pad-people"}, {"people", json::Array{people.back()}}}, "ada");
    }
    EXPECT_LE(session.versions().last_seen.size(), notes::most_visitors);
    session.take({{"t", "pad-people"}, {"people", std::move(people)}}, "ada");
    EXPECT_LE(session.people().size(), notes::most_visitors);
}

TEST_F(NoteSession, TakesNoTextThatGrowsWithoutEnd) {
    connect();
    const std::string part(100'000, 'a');
    session.take({{"t", "pad-op"}, {"rev", 2}, {"op", json::Array{part, 3}}}, "ada");
    const auto outcome =
        session.take({{"t", "pad-op"}, {"rev", 3}, {"op", json::Array{part, 100'003}}}, "ada");
    EXPECT_EQ(outcome.join, notes::Session::Outcome::Join::Now);
    EXPECT_EQ(session.text().size(), 100'003);
    EXPECT_FALSE(notes::arrival({{"t", "pad"}, {"text", part + part}}));
}

TEST_F(NoteSession, WhoBeginsBesideSomebodysWordLeavesItWhole) {
    connect();
    notes::Session::Frames frames;
    ASSERT_TRUE(session.edit(textop::diff(u"abc", u"abcX"), frames));
    session.take(frame(R"({"t":"pad-op","pad":"pad","rev":2,"op":[3,"d"]})"), "ada");
    EXPECT_EQ(session.text(), u"abcdX");
    EXPECT_EQ(session.take_edit()->apply(u"abcX"), u"abcdX");
    // Who goes on keeps their own word whole.
    session.take(frame(R"({"t":"pad-stale","pad":"pad","rev":2})"), "ada");
    session.take(frame(R"({"t":"pad-ack","pad":"pad","rev":3})"), "ada");
    ASSERT_TRUE(session.edit(textop::diff(u"abcdX", u"abcdXY"), frames));
    session.take(frame(R"({"t":"pad-op","pad":"pad","rev":4,"op":[5,"b"]})"), "ada");
    EXPECT_EQ(session.text(), u"abcdXYb");
}

/// Two versions that were merged may come to more than the server takes. Asking again changes nothing.
TEST_F(NoteSession, WaitsUntilATextThatIsTooLongIsShorter) {
    connect();
    const auto outcome = session.take(frame(R"({"t":"error","pad":"pad","code":"too_long"})"), "ada");
    EXPECT_EQ(outcome.join, notes::Session::Outcome::Join::No);
    EXPECT_TRUE(session.too_long());
    EXPECT_FALSE(session.connected());
    connect(); // which the note does once the user has shortened it
    EXPECT_FALSE(session.too_long());
    EXPECT_TRUE(session.connected());
}

/// The server disconnects people from a note if they read too slowly.
TEST_F(NoteTest, ComesBackAfterItFellBehind) {
    start(ada);
    start(ben);
    Field adas(ada, chat), bens(ben, chat);
    ASSERT_TRUE(
        eventually([&] { return adas.note().people().size() == 1 && !bens.note().people().empty(); }));
    const auto note = ben->state().notes.of(chat);
    ben->state().net.send({{"t", "pad-leave"}, {"pad", note->pad}});
    note->take({{"t", "error"}, {"pad", note->pad}, {"code", "behind"}});
    EXPECT_FALSE(bens.note().connected());
    adas.write(u"news");
    EXPECT_TRUE(bens.shows(u"news"));
}

TEST_F(NoteTest, SecretChatsAndLeftGroupsHaveNone) {
    EXPECT_TRUE(views::has_note(ada, chat));
    for (const char* change : {"kind = 'secret'", "invite = 1", "left = 1"}) {
        ASSERT_TRUE(ada->state().store->write([&](sqlite::Connection& db) {
            return db.run(std::string("UPDATE conversation SET ") + change);
        }));
        EXPECT_FALSE(views::has_note(ada, chat)) << change;
        EXPECT_EQ(OpenNote::open(ada, chat).error(), MessengerError::NotAllowed);
    }
}

TEST(NoteMerge, KeepsWhatEitherSideDid) {
    struct {
        std::u16string common, mine, theirs, merged;
    } const cases[] = {
        {u"a b c ", u"a x b c ", u"a b c y ", u"a x b c y "},
        {u"a b c ", u"a c ", u"a b c ", u"a c "},
        {u"a b c ", u"b c ", u"a b ", u"b "},
        {u"a ", u"a x ", u"a x ", u"a x "},
        {u"", u"mine ", u"", u"mine "},
        // The last word has no space behind it, until somebody writes on.
        {u"milk", u"milk\nbread", u"milk tea", u"milk tea\nbread"},
        {u"milk", u"milk\nbread", u"milk\ntea", u"milk\ntea\nbread"},
        {u"a b", u"a", u"a b c", u"a c"},
        {u"", u"one", u"two", u"two\none"},
        // Written in its place, not behind what others wrote after it.
        {u"buy milc", u"buy a milk", u"buy milc today", u"buy a milk today"},
    };
    for (const auto& [common, mine, theirs, merged] : cases) {
        EXPECT_EQ(notes::merge(common, mine, theirs), merged);
        EXPECT_EQ(notes::merge(common, theirs, mine), merged);
        EXPECT_EQ(notes::diff(mine, merged).apply(mine), merged);
    }
    EXPECT_EQ(notes::shared(u"a b c ", u"x b c y "), u"b c ");
    EXPECT_EQ(notes::shared(u"a b wo", u"a words "), u"a wo");
}

/// However much two people changed while they were apart.
TEST(NoteMerge, PutsEachWordOfLongTextsInOnce) {
    constexpr std::size_t written_before = 3000, changes = 4000;
    std::mt19937 dice(1);
    std::size_t count = 0;
    const auto change = [&](std::vector<std::u16string>& words, std::size_t times, unsigned deletes_in_ten) {
        for (; times > 0; --times) {
            const auto place = words.begin() + static_cast<std::ptrdiff_t>(dice() % (words.size() + 1));
            if (place != words.end() && dice() % 10 < deletes_in_ten)
                words.erase(place);
            else
                words.insert(place, textop::string_to_utf16(std::to_string(++count)) + u' ');
        }
        return std::accumulate(words.begin(), words.end(), std::u16string());
    };
    std::vector<std::u16string> before;
    const auto common = change(before, written_before, 0);
    auto ours = before, theirs = before;
    const auto mine = change(ours, changes, 5), other = change(theirs, changes, 5);

    const std::set old(before.begin(), before.end()), left(ours.begin(), ours.end()),
        right(theirs.begin(), theirs.end());
    std::multiset<std::u16string> expected, merged;
    for (const auto& word : left)
        if (!old.contains(word) || right.contains(word))
            expected.insert(word);
    std::ranges::set_difference(right, old, std::inserter(expected, expected.end()));
    std::u16string word;
    for (const auto unit : notes::merge(common, mine, other)) {
        word += unit;
        if (unit == u' ')
            merged.insert(std::exchange(word, {}));
    }
    EXPECT_TRUE(merged == expected) << merged.size() << " words in place of " << expected.size();
}

/// Many parts between words that both have, and nothing but the same few words in each.
TEST(NoteMerge, WhatSomebodyWritesToBeSlowCostsLittle) {
    std::mt19937 dice(1);
    std::u16string texts[3];
    for (char16_t part = 0; part < 75; ++part)
        for (auto& text : texts) {
            text += char16_t(0x5000 + part);
            for (int word = 0; word < 2000; ++word)
                text += char16_t(0x4000 + dice() % 2);
        }
    const auto before = std::clock();
    notes::merge(texts[0], texts[1], texts[2]);
    EXPECT_LT((std::clock() - before) / CLOCKS_PER_SEC, 3);
}

/// The transaction that needs it fails until it is done, and once more when the note has changed meanwhile.
TEST(NoteMerge, IsDoneBeforeTheTransactionThatNeedsIt) {
    NoteMerges merges;
    for (const std::string text : {"plan adas ", "plan adas more "}) {
        const NoteMerges::Texts texts{
            .copy = "plan bens ", .origin = "plan ", .stored = text, .common = "plan "};
        EXPECT_FALSE(merges.of(texts));
        ASSERT_TRUE(merges.are_needed());
        merges.run();
        EXPECT_FALSE(merges.are_needed());
        EXPECT_EQ(merges.of(texts).value().text, "plan bens " + text.substr(5));
    }
}

struct GroupNoteTest : GroupTest {
    static bool keeps(const User& user, const std::string& text) {
        return eventually(
            [&] { return user.find<std::string>("SELECT text FROM sharedNote") == std::vector{text}; });
    }
};

/// Cleo has no copy of the text, and nobody else has the note open.
TEST_F(GroupNoteTest, ANewMemberWhoWritesFirstReplacesNothing) {
    start_all();
    const auto group = form_group({&ben});
    Field(ada, group).append(u"plan ");
    ASSERT_TRUE(keeps(ben, "plan "));
    ASSERT_TRUE(operations::add_members(ada, group, {cleo.account()}).wait());
    ASSERT_TRUE(eventually([&] { return is_in(cleo, group); }));
    Field cleos(cleo, group);
    ASSERT_TRUE(eventually([&] { return cleos.note().connected(); }));
    cleos.append(u"hello ");
    ASSERT_TRUE(keeps(cleo, "hello ")); // so the server has it too
    Field bens(ben, group);
    EXPECT_TRUE(eventually([&] {
        return cleos.text() == bens.text() && bens.text().contains(u"plan ") &&
               bens.text().contains(u"hello ");
    })) << textop::utf16_to_string(bens.text());
}

/// Two PCs that have the note open receive the same copy, and each sends its edit before it hears of the
/// other's.
TEST_F(GroupNoteTest, ACopyThatSeveralTakeInStandsThereOnce) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ada->stop();
    Field(ada, group).append(u"apart ");
    Field bens(ben, group), cleos(cleo, group);
    ASSERT_TRUE(
        eventually([&] { return bens.note().people().size() == 1 && cleos.note().people().size() == 1; }));
    start(ada);
    for (const auto* user : {&ben, &cleo})
        ASSERT_TRUE(keeps(*user, "apart "));
    server->hooks().delay_frames(1s);
    ASSERT_TRUE(bens.shows(u"apart "));
    ASSERT_TRUE(cleos.shows(u"apart "));
    // Once this word has arrived, everything that both sent before has arrived too.
    server->hooks().delay_frames(0s);
    bens.append(u"bens ");
    ASSERT_TRUE(eventually([&] { return cleos.text().contains(u"bens "); }));
    EXPECT_TRUE(cleos.shows(u"apart bens "));
    EXPECT_TRUE(bens.shows(u"apart bens "));
}

/// Three people write and delete words while the links of two of them keep breaking. Each word is written
/// only once, and only deleted by its writer.
struct NoteStorm : GroupTest {};

TEST_F(NoteStorm, EverybodyEndsWithEveryWord) {
    const char* given = std::getenv("VELMO_STORM_SEED");
    const auto seed = given ? std::stoul(given) : std::random_device()();
    const char* length = std::getenv("VELMO_STORM_SECONDS");
    const std::chrono::seconds lasts(length ? std::stoi(length) : 10);
    std::printf("VELMO_STORM_SEED=%lu\n", static_cast<unsigned long>(seed));
    std::mt19937 dice(static_cast<unsigned>(seed));
    const auto below = [&](std::size_t limit) {
        return std::uniform_int_distribution<std::size_t>(0, limit - 1)(dice);
    };

    start_all();
    const auto group = form_group({&ben, &cleo});
    std::vector<std::unique_ptr<Field>> fields;
    for (auto* user : {&ada, &ben, &cleo}) {
        fields.push_back(std::make_unique<Field>(*user, group));
    }
    ASSERT_TRUE(eventually([&] {
        return std::ranges::all_of(fields, [](auto& field) { return field->note().people().size() == 2; });
    }));

    const auto news = ada->subscribe();
    bool somebody_stays = true;
    std::set<std::u16string> words;
    std::vector<std::vector<std::u16string>> written(fields.size());
    std::size_t count = 0;
    for (const auto end = std::chrono::steady_clock::now() + lasts; std::chrono::steady_clock::now() < end;) {
        const auto who = below(fields.size());
        auto& field = *fields[who];
        auto text = field.text();
        auto& own = written[who];
        const bool full = text.size() > 15'000;
        if (!own.empty() && (full || below(3) == 0)) {
            const auto chosen = own.begin() + static_cast<std::ptrdiff_t>(below(own.size()));
            if (const auto place = text.find(*chosen); place != text.npos) {
                text.erase(place, chosen->size());
                words.erase(*chosen);
                own.erase(chosen);
            }
        } else {
            // Each word begins with a different character, so that no edit is mistaken for another.
            ++count;
            auto word =
                char16_t(0xa000 + count % 0x3000) + textop::string_to_utf16(std::to_string(count)) + u' ';
            auto place = text.find(u' ', below(text.size() + 1));
            text.insert(place == text.npos ? text.size() : place + 1, word);
            words.insert(word);
            own.push_back(std::move(word));
        }
        field.write(std::move(text));
        if (below(60) == 0)
            server->hooks().drop(fields[1 + below(2)]->user().account(),
                                 below(2) ? ServerHooks::Ending::Cut : ServerHooks::Ending::Close);
        std::this_thread::sleep_for(std::chrono::milliseconds(below(8)));
        while (const auto event = news->next())
            if (const auto* link = std::get_if<events::LinkState>(&*event))
                somebody_stays = somebody_stays && link->state == LinkState::Online;
    }
    EXPECT_TRUE(somebody_stays) << "the machine was too busy for Ada's link, and the server forgot the note";
    EXPECT_TRUE(eventually([&] {
        return std::ranges::all_of(fields, [&](auto& field) {
            return field->note().connected() && field->text() == fields[0]->text();
        });
    }));
    const auto& text = fields[0]->text();
    std::size_t length_of_all = 0;
    for (const auto& word : words) {
        length_of_all += word.size();
        EXPECT_NE(text.find(word), text.npos) << textop::utf16_to_string(word);
    }
    EXPECT_EQ(text.size(), length_of_all); // no word twice, and none that was deleted
    const auto expected = textop::utf16_to_string(text);
    fields.clear();
    for (const auto* user : {&ada, &ben, &cleo})
        EXPECT_TRUE(eventually(
            [&] { return user->find<std::string>("SELECT text FROM sharedNote") == std::vector{expected}; }));
}

/// People open and close the note, write, lose their connection and restart velmo, in any order.
TEST_F(NoteStorm, EverybodyKeepsTheSameText) {
    const char* given = std::getenv("VELMO_STORM_SEED");
    const auto seed = given ? std::stoul(given) : std::random_device()();
    std::printf("VELMO_STORM_SEED=%lu\n", static_cast<unsigned long>(seed));
    std::mt19937 dice(static_cast<unsigned>(seed));
    start_all();
    const auto group = form_group({&ben, &cleo});
    struct Person {
        User* user;
        std::unique_ptr<Field> field{};
        bool online = true;
    };
    std::array<Person, 3> people{{{&ada}, {&ben}, {&cleo}}};
    const auto stored = [](const Person& person) {
        return person.user->find<std::string>("SELECT text FROM sharedNote");
    };
    for (char16_t step = 0; step < 60; ++step) {
        auto& [user, field, online] = people[dice() % people.size()];
        const auto what = dice() % 10;
        if (what == 0) {
            user->close();
            field.reset();
            user->open();
            if (online)
                start(*user);
        } else if (what <= 2) {
            online = !online;
            online ? (*user)->start() : (*user)->stop();
        } else if (!field) {
            field = std::make_unique<Field>(*user, group);
        } else if (what <= 4) {
            field.reset();
        } else {
            field->text();
            field->append(std::u16string{char16_t(0xa000 + step), u' '});
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(dice() % 100));
    }
    for (auto& [user, field, online] : people) {
        (*user)->start();
        field.reset();
    }
    EXPECT_TRUE(eventually([&] {
        return std::ranges::all_of(people, [&](const Person& person) {
            return person.user->find<int>("SELECT 1 FROM outbox").empty() &&
                   stored(person) == stored(people.front());
        });
    })) << stored(people[0]).at(0)
        << "| " << stored(people[1]).at(0) << "| " << stored(people[2]).at(0);
}

} // namespace
} // namespace velmo
