#include "messenger/notes.h"

#include "core/ids.h"
#include "messenger/engine/sending.h"
#include "messenger/notes/live_note.h"
#include "messenger/notes/live_notes.h"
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
using testing::IsEmpty;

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

/// Others refuse what comes from a clock that is days ahead. Once the clock is right, they get all of it.
TEST_F(NoteTest, AClockThatWasWrongOnceKeepsNobodyOut) {
    start(ada);
    start(ben);
    leave_text(ada, u"plan ");
    ASSERT_TRUE(keeps(ben, "plan "));
    ben->stop();
    ada->state().timestamp(now_ms() + 2 * 86'400'000); // whatever she sends now is even later
    leave_text(ada, u"plan for tea");
    ASSERT_TRUE(eventually([&] { return waiting_of(ada).empty(); }));
    start(ben);
    ASSERT_TRUE(eventually([&] { return server->hooks().stored().empty(); }));
    ada.close();
    ada.open();
    start(ada);
    leave_text(ada, u"plan for tea and cake");
    EXPECT_TRUE(keeps(ben, "plan for tea and cake"));
}

TEST_F(NoteTest, TwoWriteAtOnceAndSeeEachOther) {
    start(ada);
    start(ben);
    Field adas(ada, chat), bens(ben, chat);
    ASSERT_TRUE(
        eventually([&] { return adas.note().people().size() == 1 && !bens.note().people().empty(); }));
    // Both write before they receive the other's words, which get lines of their own.
    adas.write(u"one ");
    bens.write(u"two ");
    ASSERT_TRUE(eventually([&] { return adas.text().size() == 9 && adas.text() == bens.text(); }));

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

TEST_F(NoteTest, WhatIsTypedWithoutAPauseIsStoredAllTheSame) {
    Field adas(ada, chat);
    const auto began = std::chrono::steady_clock::now();
    while (stored(ada).empty()) {
        ASSERT_LT(std::chrono::steady_clock::now() - began, 8s);
        adas.append(u"a");
        std::this_thread::sleep_for(100ms);
    }
}

/// The note is closed while the disk is busy, and when somebody's copy has just arrived.
TEST_F(NoteTest, ClosingLosesNothing) {
    std::promise<void> busy, free;
    auto writer = std::async(std::launch::async, [&] {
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
    ASSERT_TRUE(writer.get());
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
    leave_text(ada, u"one ");
    ASSERT_TRUE(keeps(ben, "one "));
    const auto names = ben.find<std::string>("SELECT names FROM sharedNote").at(0);
    leave_text(ada, u"one two ");
    ASSERT_TRUE(keeps(ben, "one two "));
    // This is the state of somebody who has just joined, or whose PC was asleep while others wrote.
    for (const auto& [old, old_names] : {std::pair("", SharedText().names()), std::pair("one ", names)}) {
        ASSERT_TRUE(ben->state().store->write([&](sqlite::Connection& db) {
            return db.run("UPDATE sharedNote SET text = ?1, names = ?2, known = ?1, knownNames = ?2, "
                          "updatedAt = 1",
                          old, old_names);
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
    std::ignore = Field(ada, chat);
    server->hooks().delay_frames(0ms);
    const Field bens(ben, chat);
    ASSERT_TRUE(eventually([&] { return bens.note().connected(); }));
    EXPECT_TRUE(eventually([&] { return bens.note().people().empty(); }));
}

/// The first answer is about a text that the server has forgotten by then.
TEST_F(NoteTest, OpenedAgainBeforeTheServerAnswersItKeepsItsText) {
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
    ASSERT_TRUE(keeps(ben, "bread tea nuts ")) << stored(ben).at(0);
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

/// Ben's program doesn't name letters, and takes Ada's answer for something else. Both could go on for ever.
TEST_F(NoteTest, OlderProgramsGetOneAnswer) {
    start(ada);
    start(ben);
    leave_text(ada, u"milk tea ");
    leave_text(ada, u"tea ");
    ASSERT_TRUE(keeps(ben, "tea "));
    for (const std::string text : {"tea ", "milk tea "}) {
        auto copy = ben->state().envelope(EnvelopeType::Note);
        copy.conv = chat;
        copy.text = "milk tea ";
        ASSERT_TRUE(ben->state().store->write(
            [&](sqlite::Connection& db) { return queue_envelope(db, {ada.account()}, copy); }));
        ben->state().wake_outbox();
        ASSERT_TRUE(eventually([&] {
            return ada.find<std::int64_t>("SELECT updatedAt FROM sharedNote").at(0) >= copy.ts &&
                   !ada->state().notes.of(chat);
        }));
        EXPECT_THAT(stored(ada), ElementsAre(text));
    }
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
        EXPECT_TRUE(eventually([&] { // Their words may be in lines of their own.
            return adas.text().size() - std::ranges::count(adas.text(), u'\n') == text.size() + 5;
        })) << textop::utf16_to_string(adas.text());
        ben->stop();
    }
    auto text = adas.text();
    std::erase(text, u'\n');
    EXPECT_EQ(text, u"adas ");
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

/// The server disconnects people from a note if they read too slowly.
TEST_F(NoteTest, ComesBackAfterItFellBehind) {
    start(ada);
    start(ben);
    Field adas(ada, chat), bens(ben, chat);
    ASSERT_TRUE(
        eventually([&] { return adas.note().people().size() == 1 && !bens.note().people().empty(); }));
    const auto note = ben->state().notes.of(chat);
    ben->state().net.send({{"t", "pad-leave"}, {"pad", note->pad}, {"runs", ""}});
    note->on_frame({{"t", "error"}, {"pad", note->pad}, {"code", "behind"}});
    EXPECT_FALSE(bens.note().connected());
    adas.write(u"news");
    EXPECT_TRUE(bens.shows(u"news"));
}

/// Somebody else's server may drop the names of letters. Then Ada and Ben can't write together live.
TEST_F(NoteTest, ThroughAServerThatKnowsNoNamesOthersHearWhenOnePauses) {
    start(ada);
    start(ben);
    std::vector<Field> fields;
    for (auto* user : {&ada, &ben}) {
        const auto& field = fields.emplace_back(*user, chat);
        ASSERT_TRUE(eventually([&] { return field.note().connected(); }));
        const auto note = (*user)->state().notes.of(chat);
        note->on_frame({{"t", "pad"}, {"pad", note->pad}, {"text", "other "}, {"rev", 0}});
        EXPECT_TRUE(field.note().by_copies());
    }
    auto &adas = fields[0], &bens = fields[1];
    adas.append(u"tea ");
    EXPECT_TRUE(bens.shows(u"tea "));
    bens.append(u"cake ");
    EXPECT_TRUE(adas.shows(u"tea cake "));
    EXPECT_FALSE(adas.note().connected() || bens.note().connected());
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

/// Ada was away when the others wrote together. They come back while she has the note open.
TEST_F(GroupNoteTest, WhatTwoWroteWhileAThirdWasAwayStays) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ada->stop();
    {
        Field bens(ben, group), cleos(cleo, group);
        ASSERT_TRUE(eventually([&] { return bens.note().people().size() == 1; }));
        bens.append(u"evening ");
        ASSERT_TRUE(keeps(ben, "evening "));
        ASSERT_TRUE(keeps(cleo, "evening "));
        ben.close(); // killed
        cleo.close();
    }
    start(ada);
    Field adas(ada, group);
    ASSERT_TRUE(eventually([&] { return adas.note().connected(); }));
    adas.append(u"morning ");
    ASSERT_TRUE(keeps(ada, "morning "));
    ben.open();
    start(ben);
    Field bens(ben, group);
    EXPECT_TRUE(eventually([&] {
        return adas.text() == bens.text() && adas.text().contains(u"evening") &&
               adas.text().contains(u"morning");
    })) << textop::utf16_to_string(adas.text());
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
    auto missing = words;
    std::vector<std::u16string> unexpected; // deleted, or there twice
    for (std::size_t place = 0; place < text.size();) {
        const auto end = std::min(text.find_first_of(u" \n", place), text.size());
        if (const auto word = text.substr(place, end - place) + u' '; end > place && missing.erase(word) == 0)
            unexpected.push_back(word);
        place = end + 1;
    }
    EXPECT_THAT(missing, IsEmpty());
    // To whoever hadn't heard of a word yet when its writer deleted it, it is new, and nobody may lose a new
    // one.
    EXPECT_LE(unexpected.size(), 10) << testing::PrintToString(unexpected);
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
