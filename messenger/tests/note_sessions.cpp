#include "core/base64url.h"
#include "messenger/limits.h"
#include "messenger/notes/session.h"
#include "server/pads.h"

#include <gtest/gtest.h>

#include <array>
#include <deque>
#include <random>

namespace velmo::notes {
namespace {

const std::string pad = b64url(std::array<unsigned char, 32>{});

SharedText abc() {
    LetterName next{1, 1};
    SharedText text;
    text.edit(textop::diff(u"", u"abc"), next);
    return text;
}

/// A person who has the note open, with the frames that are on their way to and from the server.
class Writer final : public server::Connection {
public:
    Writer(server::Pads& pads, std::string name) : m_pads(pads), m_name(std::move(name)) {
        m_up.push_back(m_session.join());
    }

    const std::u16string& text() const { return m_session.text(); }
    bool is_connected() const { return m_session.connected(); }

    /// Types at the caret. Until the user starts typing, the caret moves behind what others write there.
    void type(char16_t letter) {
        if (const auto theirs = m_session.take_edit())
            m_caret =
                m_types ? theirs->transform_position(m_caret - 1) + 1 : theirs->transform_position(m_caret);
        m_types = true;
        auto text = m_session.text();
        text.insert(static_cast<std::size_t>(m_caret++), 1, letter);
        TextOp op;
        op.retain(static_cast<std::uint64_t>(m_caret) - 1);
        op.insert({&letter, 1});
        op.retain(text.size() - static_cast<std::size_t>(m_caret));
        Session::Frames frames;
        ASSERT_TRUE(m_session.edit(op, frames));
        m_up.insert(m_up.end(), frames.begin(), frames.end());
    }
    void send_one() {
        if (m_up.empty())
            return;
        const auto frame = std::move(m_up.front());
        m_up.pop_front();
        m_pads.receive(*this, m_name, frame);
    }
    void receive_one() {
        if (m_down.empty())
            return;
        const auto outcome = m_session.on_frame(json::parse_object(m_down.front()).value(), m_name);
        m_down.pop_front();
        EXPECT_FALSE(outcome.joins_later);
        m_up.insert(m_up.end(), outcome.frames.begin(), outcome.frames.end());
    }

private:
    void send_text(std::string frame) override { m_down.push_back(std::move(frame)); }
    std::string own_address() const override { return {}; }
    std::size_t backlog() const override { return 0; }
    void close() override {}
    void cut() override {}
    void abandon() override {}

    server::Pads& m_pads;
    std::string m_name;
    Session m_session{pad, {}};
    std::int64_t m_caret = 0;
    bool m_types = false;
    std::deque<json::Object> m_up;
    std::deque<std::string> m_down;
};

} // namespace

/// Each person starts typing where their caret is, often in the middle of a word that somebody else is
/// writing.
TEST(NoteSessions, KeepWordsWholeThatSeveralWriteAtOnePlace) {
    const std::u16string words[] = {u"letters ", u"DIFFERENT ", u"1234567 "};
    for (unsigned seed = 0; seed < 200; ++seed) {
        std::mt19937 dice(seed);
        server::Pads pads;
        std::deque<Writer> writers;
        for (const auto* name : {"ada", "ben", "cleo"})
            writers.emplace_back(pads, name);
        std::array<std::size_t, 3> typed{};
        for (int step = 0; step < 1000; ++step) {
            const auto who = dice() % writers.size();
            if (const auto what = dice() % 10; what < 4)
                writers[who].send_one();
            else if (what < 8)
                writers[who].receive_one();
            else if (writers[who].is_connected() && typed[who] < words[who].size())
                writers[who].type(words[who][typed[who]++]);
        }
        for (const auto& word : words)
            EXPECT_TRUE(writers[0].text().contains(word))
                << "seed " << seed << ": " << textop::utf16_to_string(writers[0].text());
        EXPECT_EQ(writers[1].text(), writers[0].text());
        EXPECT_EQ(writers[2].text(), writers[0].text());
    }
}

/// Ada has a note open whose text is "abc" here and on the server. Ben has it open, too.
struct NoteSession : testing::Test {
    Session session{"pad", {.text = abc()}};
    SharedText there = abc();
    LetterName bens_next{2, 1};
    int revision = 1;

    void connect() {
        std::ignore = session.join();
        take({{"t", "pad"},
              {"text", "abc"},
              {"runs", abc().names()},
              {"rev", revision},
              {"people", json::Array{json::Object{{"s", "2"}, {"a", "ben"}}}}});
    }
    Session::Frames write(std::u16string_view text) {
        session.take_edit();
        Session::Frames frames;
        EXPECT_TRUE(session.edit(textop::diff(session.text(), text), frames));
        return frames;
    }
    /// The server's text becomes this one.
    Session::Outcome ben_writes(std::u16string_view text) {
        const auto before = there;
        EXPECT_TRUE(there.edit(textop::diff(there.units(), text), bens_next));
        return take({{"t", "pad-op"},
                     {"rev", ++revision},
                     {"op", *before.edit_to(there).to_json()},
                     {"runs", there.since(before).names()}});
    }
    Session::Outcome take(const json::Object& frame) { return session.on_frame(frame, "ada"); }
};

/// Otherwise, somebody could tell the others that what Ada is about to write offline was deleted.
TEST_F(NoteSession, NamesLettersAnewOnceTheLinkIsLost) {
    connect();
    write(u"abcd");
    session.disconnect();
    write(u"abcde");
    const auto& text = session.note().text;
    EXPECT_NE(text.name_at(3).writer, text.name_at(4).writer);
}

TEST_F(NoteSession, SendsOneEditAtATimeAndAgainIfSomebodyWasFaster) {
    connect();
    const auto sent = [](const Session::Frames& frames) {
        return frames.empty() ? "" : json::write(*frames.front().find("op"));
    };
    EXPECT_EQ(sent(write(u"abcd")), R"([3,"d"])");
    EXPECT_EQ(sent(write(u"abcde")), "");
    EXPECT_EQ(sent(ben_writes(u"xbc").frames), "");
    const auto again = take({{"t", "pad-stale"}, {"rev", revision}}).frames;
    EXPECT_EQ(sent(again), R"([3,"de"])");
    EXPECT_EQ(again.front().integer("base"), revision);
    EXPECT_EQ(sent(take({{"t", "pad-ack"}, {"rev", ++revision}}).frames), "");
    EXPECT_EQ(session.text(), u"xbcde");
    EXPECT_EQ(sent(write(u"xe")), "[1,-3,1]");
}

/// Without names, what others write there would come twice: live, and in their copies.
TEST_F(NoteSession, LeavesAServerThatKnowsNoNames) {
    std::ignore = session.join();
    const auto outcome = take({{"t", "pad"}, {"text", "other"}, {"rev", 1}});
    ASSERT_EQ(outcome.frames.size(), 1);
    EXPECT_EQ(outcome.frames.front().text("t"), "pad-leave");
    EXPECT_TRUE(session.is_apart());
    EXPECT_FALSE(session.connected() || session.joining());
    EXPECT_TRUE(write(u"abcd").empty());
    EXPECT_EQ(session.text(), u"abcd");
    connect(); // The server was updated.
    EXPECT_FALSE(session.is_apart());
}

TEST_F(NoteSession, TellsACaretAgainThatAnEditMayHaveMet) {
    connect();
    Session::Frames frames;
    session.select({{1, 3}}, frames);
    EXPECT_EQ(frames.size(), 1);
    EXPECT_TRUE(session.repeat_selection().empty());

    // The server may have had this edit before it heard of the selection.
    ben_writes(u"xabc");
    const auto again = session.repeat_selection();
    ASSERT_EQ(again.size(), 1);
    EXPECT_EQ(json::write(*again.front().find("sel")), "[2,4]");
    EXPECT_TRUE(session.repeat_selection().empty());
}

/// The server gets a whole word for it, and moves the caret behind that.
TEST_F(NoteSession, TellsACaretInAWordThatWasTypedOver) {
    connect();
    write(u"red tea");
    take({{"t", "pad-ack"}, {"rev", ++revision}});
    Session::Frames frames;
    session.select(Selection{0, 4}, frames);
    write(u"btea");
    session.select(Selection{1, 1}, frames);
    frames = take({{"t", "pad-ack"}, {"rev", ++revision}}).frames;
    ASSERT_EQ(frames.size(), 1U);
    EXPECT_EQ(json::write(*frames.front().find("sel")), "[1,1]");
}

TEST_F(NoteSession, TellsWhenNothingIsSelectedAnyMore) {
    connect();
    Session::Frames frames;
    session.select({{1, 3}}, frames);
    session.select(std::nullopt, frames);
    session.select(std::nullopt, frames);
    ASSERT_EQ(frames.size(), 2);
    EXPECT_EQ(json::write(*frames.back().find("sel")), "null");
}

TEST_F(NoteSession, AServerThatNamesManyPeopleFillsNoMemory) {
    connect();
    json::Array people;
    for (int i = 0; i < 500; ++i) {
        const auto name = std::to_string(i);
        people.emplace_back(json::Object{{"s", name}, {"a", name}});
    }
    take({{"t", "pad-people"}, {"people", std::move(people)}});
    EXPECT_LE(session.people().size(), most_people);
}

TEST_F(NoteSession, TakesNoTextThatGrowsWithoutEnd) {
    connect();
    const std::u16string part(100'000, u'a');
    ben_writes(part);
    EXPECT_EQ(ben_writes(part + part).frames.at(0).text("t"), "pad-join");
    EXPECT_EQ(session.text(), part);
}

/// Two versions that were merged may come to more than the server takes. Asking again changes nothing.
TEST_F(NoteSession, WaitsUntilATextThatIsTooLongIsShorter) {
    connect();
    const auto outcome = take({{"t", "error"}, {"code", "too_long"}});
    EXPECT_TRUE(outcome.frames.empty() && !outcome.joins_later);
    EXPECT_TRUE(session.too_long());
    EXPECT_FALSE(session.connected());
    connect(); // which the note does once the user has shortened it
    EXPECT_FALSE(session.too_long());
    EXPECT_TRUE(session.connected());
}

/// A shopping list that is changed every day for years. The server only keeps short copies for those who are
/// offline.
TEST(NoteSessions, TellEverybodyOfShortNotesForYears) {
    StoredNote ada, ben;
    for (std::uint64_t day = 0; day < 900; ++day) {
        LetterName next{common_writer({7, day}), 1};
        auto lines = ada.text.units();
        if (day > 5)
            lines.erase(0, lines.find(u'\n') + 1);
        lines += textop::string_to_utf16("item " + std::to_string(day) + "\n");
        ASSERT_TRUE(ada.text.edit(textop::diff(ada.text.units(), lines), next));
        const auto copy = publish(Envelope::make(EnvelopeType::Note), ada);
        ASSERT_LT(copy.to_json().size(), largest_waiting);
        if (day % 3 == 0)
            take_copy(ben, copy);
    }
    take_copy(ben, publish(Envelope::make(EnvelopeType::Note), ada));
    EXPECT_EQ(textop::utf16_to_string(ben.text.units()), textop::utf16_to_string(ada.text.units()));
}

/// Somebody tells others that the user's next letters were deleted.
TEST(NoteSessions, NeverUseNamesThatOthersKnow) {
    Session session(pad, {.text = abc()});
    Session::Frames frames;
    ASSERT_TRUE(session.edit(textop::diff(u"abc", u"abcd"), frames));
    StoredNote others{.text = session.note().text};
    const auto last = others.text.name_at(3);
    others.text.erase(LetterNames({{{last.writer, last.count + 1}, 4'000'000'000}}));
    session.take_copy(publish(Envelope::make(EnvelopeType::Note), others));
    ASSERT_TRUE(session.edit(textop::diff(u"abcd", u"abcde"), frames));
    others.text.merge(session.note().text);
    EXPECT_EQ(others.text.units(), u"abcde");
}

} // namespace velmo::notes
