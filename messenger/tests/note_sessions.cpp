#include "core/base64url.h"
#include "messenger/notes/session.h"
#include "server/pads.h"

#include <gtest/gtest.h>

#include <array>
#include <deque>
#include <random>

namespace velmo::notes {
namespace {

const std::string pad = b64url(std::array<unsigned char, 32>{});

StoredNote note_of(std::u16string_view text) {
    StoredNote note;
    LetterName next{1, 1};
    note.text.edit(textop::diff(u"", text), next);
    return note;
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
        const auto outcome = m_session.take(json::parse_object(m_down.front()).value(), m_name);
        m_down.pop_front();
        EXPECT_EQ(outcome.join, Session::Outcome::Join::No);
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

/// The server doesn't know the names of letters, as if it were somebody else's.
struct NoteSession : testing::Test {
    Session session{"pad", note_of(u"abc")};

    static json::Object frame(std::string_view text) { return json::parse_object(text).value(); }
    /// The server has the same text, and Ben has it open too.
    void connect() {
        std::ignore = session.join();
        session.take(frame(R"({"t":"pad","pad":"pad","text":"abc","rev":1,"people":[{"s":"2","a":"ben"}]})"),
                     "ada");
    }
    std::vector<std::string> write(std::u16string_view text) {
        Session::Frames frames;
        EXPECT_TRUE(session.edit(textop::diff(session.text(), text), frames));
        return written(frames);
    }
    std::vector<std::string> take(std::string_view text) {
        return written(session.take(frame(text), "ada").frames);
    }

private:
    static std::vector<std::string> written(const Session::Frames& frames) {
        std::vector<std::string> texts;
        for (const auto& frame : frames)
            texts.push_back(json::write(frame));
        return texts;
    }
};

TEST_F(NoteSession, WritesTogetherThroughAServerThatKnowsNoNames) {
    using Frames = std::vector<std::string>;
    connect();
    EXPECT_EQ(write(u"abcd"), Frames{R"({"t":"pad-op","pad":"pad","base":1,"op":[3,"d"]})"});
    EXPECT_EQ(write(u"abcde"), Frames()); // one at a time
    // Ben was faster.
    EXPECT_EQ(take(R"({"t":"pad-op","pad":"pad","rev":2,"op":["x",-1,2]})"), Frames());
    EXPECT_EQ(take(R"({"t":"pad-stale","pad":"pad","rev":2})"),
              Frames{R"({"t":"pad-op","pad":"pad","base":2,"op":[3,"de"]})"});
    EXPECT_EQ(take(R"({"t":"pad-ack","pad":"pad","rev":3})"), Frames());
    EXPECT_EQ(session.text(), u"xbcde");
    EXPECT_EQ(write(u"xe"), Frames{R"({"t":"pad-op","pad":"pad","base":3,"op":[1,-3,1]})"});
}

TEST_F(NoteSession, TellsACaretAgainThatAnEditMayHaveMet) {
    connect();
    Session::Frames frames;
    session.select({{1, 3}}, frames);
    EXPECT_EQ(frames.size(), 1);
    EXPECT_TRUE(session.repeat_selection().empty());

    // The server may have had this edit before it heard of the selection.
    take(R"({"t":"pad-op","pad":"pad","rev":2,"op":["x",3]})");
    const auto again = session.repeat_selection();
    ASSERT_EQ(again.size(), 1);
    EXPECT_EQ(json::write(*again.front().find("sel")), "[2,4]");
    EXPECT_TRUE(session.repeat_selection().empty());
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
    session.take({{"t", "pad-people"}, {"people", std::move(people)}}, "ada");
    EXPECT_LE(session.people().size(), most_people);
}

TEST_F(NoteSession, TakesNoTextThatGrowsWithoutEnd) {
    connect();
    const std::string part(100'000, 'a');
    session.take({{"t", "pad-op"}, {"rev", 2}, {"op", json::Array{part, 3}}}, "ada");
    const auto outcome =
        session.take({{"t", "pad-op"}, {"rev", 3}, {"op", json::Array{part, 100'003}}}, "ada");
    EXPECT_EQ(outcome.join, Session::Outcome::Join::Now);
    EXPECT_EQ(session.text().size(), 100'003);
}

/// Two versions that were merged may come to more than the server takes. Asking again changes nothing.
TEST_F(NoteSession, WaitsUntilATextThatIsTooLongIsShorter) {
    connect();
    const auto outcome = session.take(frame(R"({"t":"error","pad":"pad","code":"too_long"})"), "ada");
    EXPECT_EQ(outcome.join, Session::Outcome::Join::No);
    EXPECT_TRUE(session.too_long());
    EXPECT_FALSE(session.connected());
    connect(); // which the note does once the user has shortened it
    EXPECT_FALSE(session.too_long());
    EXPECT_TRUE(session.connected());
}

} // namespace velmo::notes
