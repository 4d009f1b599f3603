#include "core/base64url.h"
#include "messenger/notes/session.h"
#include "messenger/notes/stored_note.h"
#include "server/pads.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <deque>
#include <random>
#include <set>

namespace velmo::notes {
namespace {

const std::string pad = b64url(std::array<unsigned char, 32>{});

/// A person who has the note open, with the frames that are on their way to and from the server.
class Writer final : public server::Connection {
public:
    Writer(server::Pads& pads, std::string name) : m_pads(pads), m_name(std::move(name)) {}

    const std::u16string& text() const { return m_session.text(); }
    bool is_online() const { return m_online; }
    bool is_connected() const { return m_session.connected(); }
    bool is_quiet() const { return m_session.connected() && m_up.empty() && m_down.empty(); }

    void connect() {
        m_online = true;
        m_up.push_back(m_session.join());
    }
    void disconnect() {
        m_online = false;
        m_pads.leave_all(*this);
        m_up.clear();
        m_down.clear();
        m_session.disconnect();
    }
    void write(const std::u16string& text) {
        m_session.take_edit();
        Session::Frames frames;
        ASSERT_TRUE(m_session.edit(textop::diff(m_session.text(), text), frames));
        m_session.select({{0, 0}}, frames); // The caret moves along.
        queue(frames);
    }

    /// Types at the caret. Until the user starts typing, the caret moves behind what others write there.
    void type(char16_t letter) {
        if (const auto theirs = m_session.take_edit())
            m_caret =
                m_types ? theirs->transform_position(m_caret - 1) + 1 : theirs->transform_position(m_caret);
        m_types = true;
        auto text = m_session.text();
        write(text.insert(static_cast<std::size_t>(m_caret++), 1, letter));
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
        const auto frame = json::parse_object(m_down.front()).value();
        m_down.pop_front();
        const auto arrival = notes::arrival(frame);
        Session::Outcome outcome;
        m_session.mark_known();
        if (arrival) {
            const auto versions = m_session.versions(*arrival);
            outcome = m_session.load(versions, *arrival, notes::merge(versions, *arrival), m_name);
        } else {
            outcome = m_session.on_frame(frame, m_name);
            if (const auto meeting = std::move(outcome.meeting))
                outcome = m_session.settle(*meeting, merge(*meeting));
        }
        queue(outcome.frames);
        if (m_down.empty())
            queue(m_session.repeat_selection());
        if (outcome.join != Session::Outcome::Join::No)
            connect();
    }

private:
    void queue(const Session::Frames& frames) {
        if (m_online)
            m_up.insert(m_up.end(), frames.begin(), frames.end());
    }

    void send_text(std::string frame) override { m_down.push_back(std::move(frame)); }
    std::string own_address() const override { return {}; }
    std::size_t backlog() const override { return 0; }
    void close() override {}
    void cut() override {}
    void abandon() override {}

    server::Pads& m_pads;
    std::string m_name;
    Session m_session{pad, u"", {}};
    bool m_online = false;
    std::int64_t m_caret = 0;
    bool m_types = false;
    std::deque<json::Object> m_up;
    std::deque<std::string> m_down;
};

} // namespace

/// Somebody who has words that the others lack has to send them a copy.
TEST(NoteSessions, FindWhatTheOthersLack) {
    const auto opened = [](std::u16string text, std::u16string there) {
        const auto merged = merge(Versions{.mine = std::move(text), .known = known_version(u"plan ")},
                                  Arrival{.text = std::move(there)});
        return std::pair(merged.text, !merged.missing.is_noop());
    };
    EXPECT_EQ(opened(u"plan adas ", u"plan bens "), std::pair(std::u16string(u"plan bens adas "), true));
    EXPECT_EQ(opened(u"plan ", u"plan bens "), std::pair(std::u16string(u"plan bens "), false));
}

/// Everything happens in random order. The first person stays connected, while the others come and go.
TEST(NoteSessions, EndWithEveryWordOnce) {
    int returned = 0;
    for (unsigned seed = 0; seed < 1000; ++seed) {
        std::mt19937 dice(seed);
        const auto below = [&](std::size_t limit) { return dice() % limit; };
        server::Pads pads;
        std::deque<Writer> writers;
        for (const auto* name : {"ada", "ben", "cleo"}) {
            writers.emplace_back(pads, name).connect();
            writers.back().send_one();
        }

        std::vector<std::u16string> words;
        std::vector<std::vector<std::u16string>> written(writers.size());
        for (int step = 0; step < 400; ++step) {
            const auto who = below(writers.size());
            auto& writer = writers[who];
            auto text = writer.text();
            if (const auto what = below(100); what < 45) {
                writer.send_one();
            } else if (what < 90) {
                writer.receive_one();
            } else if (what < 93 && who > 0) {
                writer.is_online() ? writer.disconnect() : writer.connect();
            } else if (what < 95 && !written[who].empty()) {
                const auto word = written[who].back();
                const auto place = text.find(word.front());
                text.erase(place, text.find_first_of(u" \n", place) == place + 1 ? 2 : 1);
                written[who].pop_back();
                std::erase(words, word);
                writer.write(text);
            } else {
                auto word = std::u16string{char16_t(0xa000 + step), below(3) ? u' ' : u'\n'};
                const auto gap = text.find_first_of(u" \n", below(text.size() + 1));
                if (gap == text.npos && !text.empty())
                    text += u' ';
                text.insert(gap == text.npos ? text.size() : gap + 1, word);
                written[who].push_back(word);
                words.push_back(std::move(word));
                writer.write(text);
            }
        }

        for (auto& writer : writers)
            if (!writer.is_online())
                writer.connect();
        for (int round = 0; round < 1000 && !std::ranges::all_of(writers, &Writer::is_quiet); ++round) {
            auto& writer = writers[below(writers.size())];
            for (auto frames = below(4); frames > 0; --frames)
                below(2) ? writer.send_one() : writer.receive_one();
        }
        const auto& text = writers.front().text();
        std::set<char16_t> expected, found;
        for (const auto& word : words)
            expected.insert(word.front());
        for (const auto unit : text)
            if (unit >= 0xa000)
                EXPECT_TRUE(found.insert(unit).second) << "twice with seed " << seed;
        EXPECT_TRUE(std::ranges::includes(found, expected)) << "seed " << seed;
        returned += found.size() > expected.size();
        for (const auto& writer : writers)
            EXPECT_EQ(writer.text(), text) << "seed " << seed;
    }
    // A deleted word may come back when its deletion was on its way as links broke.
    EXPECT_LE(returned, 10);
}

/// Each person starts typing where their caret is, often in the middle of a word that somebody else is
/// writing.
TEST(NoteSessions, KeepSentencesWholeThatSeveralWriteAtOnePlace) {
    const std::u16string sentences[] = {u"some letters ", u"DIFFERENT ONES ", u"123 4567 "};
    for (unsigned seed = 0; seed < 200; ++seed) {
        std::mt19937 dice(seed);
        server::Pads pads;
        std::deque<Writer> writers;
        for (const auto* name : {"ada", "ben", "cleo"})
            writers.emplace_back(pads, name).connect();
        std::array<std::size_t, 3> typed{};
        for (int step = 0; step < 1000; ++step) {
            const auto who = dice() % writers.size();
            if (const auto what = dice() % 10; what < 4)
                writers[who].send_one();
            else if (what < 8)
                writers[who].receive_one();
            else if (writers[who].is_connected() && typed[who] < sentences[who].size())
                writers[who].type(sentences[who][typed[who]++]);
        }
        // Two blanks may stand where one sentence ends and another one was kept apart from it.
        auto text = writers[0].text();
        while (text.contains(u"  "))
            text.erase(text.find(u"  "), 1);
        for (const auto& sentence : sentences)
            EXPECT_TRUE(text.contains(sentence)) << "seed " << seed << ": " << textop::utf16_to_string(text);
        EXPECT_EQ(writers[1].text(), writers[0].text());
        EXPECT_EQ(writers[2].text(), writers[0].text());
    }
}

/// The server forgets a note that nobody has open. Ben comes back first, and changes the note before Ada
/// returns.
TEST(NoteSessions, LoseNothingWhenEverybodyWasGone) {
    server::Pads pads;
    Writer ada(pads, "ada"), ben(pads, "ben");
    const auto talk = [&] {
        for (int round = 0; round < 100; ++round)
            for (auto* writer : {&ada, &ben}) {
                writer->send_one();
                writer->receive_one();
            }
    };
    const auto meet_again = [&](const std::u16string& adas, const std::u16string& bens) {
        ada.disconnect();
        ben.disconnect();
        ada.write(adas);
        ben.connect();
        talk();
        ben.write(bens);
        talk();
        ada.connect();
        talk();
        EXPECT_EQ(ada.text(), ben.text());
        return ada.text();
    };
    ada.connect();
    ben.connect();
    ada.write(u"plan\n");
    talk();
    EXPECT_EQ(meet_again(u"plan\nbuy the milk\n", u"plan\ncall the doctor\n"),
              u"plan\ncall the doctor\nbuy the milk\n");

    // Ben's PC slept while Ada went on, and nobody noticed. That he deleted a line only his copy can tell.
    ada.write(u"plan\ncall the doctor\nbuy the milk\nwater the flowers\n");
    for (int frame = 0; frame < 10; ++frame) {
        ada.send_one();
        ada.receive_one();
    }
    EXPECT_EQ(meet_again(ada.text(), u"plan\nbuy the milk\n"),
              u"plan\ncall the doctor\nbuy the milk\nwater the flowers\n");
}

/// People write and delete for days without closing the note. Neither the text that everybody was sent before
/// nor the one from a moment ago may bring anything back.
TEST(NoteSessions, OnlyForgetWhatWasDeletedLongAgo) {
    const auto text_from = [](int first) {
        std::string text;
        for (int word = first; word < first + 4000; ++word)
            text += std::to_string(word) + ' ';
        return textop::string_to_utf16(text);
    };
    const auto common = text_from(0);
    Lesson lesson{.visit = {.text = known_version(common), .sent = {}},
                  .server_text = common,
                  .others_are_there = true,
                  .known = known_version(common)};
    const int last = 100'000;
    for (int first = 0; first <= last; first += 2000) {
        lesson.server_text = text_from(first);
        lesson.work_out();
        forget_oldest(lesson, textop::utf16_to_string(common));
    }
    for (const auto& old : {common, text_from(last - 2000)})
        EXPECT_EQ(merge(known_version(old), lesson.known).text, text_from(last));
}

struct NoteSession : testing::Test {
    Session session{"pad", u"abc", known_version(u"abc")};

    static json::Object frame(std::string_view text) { return json::parse_object(text).value(); }
    /// The server has the same text, and Ben has it open too.
    void connect() {
        std::ignore = session.join();
        const auto arrival = notes::arrival(
            frame(R"({"t":"pad","pad":"pad","text":"abc","rev":1,"people":[{"s":"2","a":"ben"}]})"));
        session.mark_known();
        const auto versions = session.versions(*arrival);
        session.load(versions, *arrival, merge(versions, *arrival), "ada");
    }
};

TEST_F(NoteSession, TellsACaretAgainThatAnEditMayHaveMet) {
    connect();
    Session::Frames frames;
    session.select({{1, 3}}, frames);
    EXPECT_EQ(frames.size(), 1);
    EXPECT_TRUE(session.repeat_selection().empty());

    // The server may have had this edit before it heard of the selection.
    session.on_frame(frame(R"({"t":"pad-op","pad":"pad","rev":2,"op":["x",3]})"), "ada");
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
    session.on_frame({{"t", "pad-people"}, {"people", std::move(people)}}, "ada");
    EXPECT_LE(session.people().size(), most_visitors);
}

TEST_F(NoteSession, TakesNoTextThatGrowsWithoutEnd) {
    connect();
    const std::string part(100'000, 'a');
    session.on_frame({{"t", "pad-op"}, {"rev", 2}, {"op", json::Array{part, 3}}}, "ada");
    const auto outcome =
        session.on_frame({{"t", "pad-op"}, {"rev", 3}, {"op", json::Array{part, 100'003}}}, "ada");
    EXPECT_EQ(outcome.join, Session::Outcome::Join::Now);
    EXPECT_EQ(session.text().size(), 100'003);
    EXPECT_FALSE(notes::arrival({{"t", "pad"}, {"text", part + part}}));
}

TEST_F(NoteSession, WhoBeginsBesideSomebodysWordLeavesItWhole) {
    connect();
    Session::Frames frames;
    ASSERT_TRUE(session.edit(textop::diff(u"abc", u"abcX"), frames));
    session.on_frame(frame(R"({"t":"pad-op","pad":"pad","rev":2,"op":[3,"d"]})"), "ada");
    EXPECT_EQ(session.text(), u"abcdX");
    EXPECT_EQ(session.take_edit()->apply(u"abcX"), u"abcdX");
    // Who goes on keeps their own word whole.
    session.on_frame(frame(R"({"t":"pad-stale","pad":"pad","rev":2})"), "ada");
    session.on_frame(frame(R"({"t":"pad-ack","pad":"pad","rev":3})"), "ada");
    ASSERT_TRUE(session.edit(textop::diff(u"abcdX", u"abcdXY"), frames));
    session.on_frame(frame(R"({"t":"pad-op","pad":"pad","rev":4,"op":[5,"b"]})"), "ada");
    EXPECT_EQ(session.text(), u"abcdXYb");
}

/// The window shows what others write a moment later.
TEST_F(NoteSession, WhoBeginsBesideAWordThatIsntShownYetLeavesItWhole) {
    connect();
    Session::Frames frames;
    session.on_frame(frame(R"({"t":"pad-op","pad":"pad","rev":2,"op":[3,"d"]})"), "ada");
    ASSERT_TRUE(session.edit(textop::diff(u"abc", u"abcX"), frames));
    EXPECT_EQ(session.text(), u"abcdX");
    EXPECT_EQ(session.take_edit()->apply(u"abcX"), u"abcdX");
    session.on_frame(frame(R"({"t":"pad-ack","pad":"pad","rev":3})"), "ada");
    session.on_frame(frame(R"({"t":"pad-op","pad":"pad","rev":4,"op":[5,"b"]})"), "ada");
    ASSERT_TRUE(session.edit(textop::diff(u"abcdX", u"abcdXY"), frames));
    EXPECT_EQ(session.text(), u"abcdXYb");
}

/// Two versions that were merged may come to more than the server takes. Asking again changes nothing.
TEST_F(NoteSession, WaitsUntilATextThatIsTooLongIsShorter) {
    connect();
    const auto outcome = session.on_frame(frame(R"({"t":"error","pad":"pad","code":"too_long"})"), "ada");
    EXPECT_EQ(outcome.join, Session::Outcome::Join::No);
    EXPECT_TRUE(session.too_long());
    EXPECT_FALSE(session.connected());
    connect(); // which the note does once the user has shortened it
    EXPECT_FALSE(session.too_long());
    EXPECT_TRUE(session.connected());
}

} // namespace velmo::notes
