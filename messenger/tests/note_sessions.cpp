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
        m_session.select({0, 0}, frames); // The caret moves along.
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
        const auto versions = m_session.versions();
        const auto outcome =
            arrival ? m_session.load(versions, *arrival, notes::merge(versions, *arrival), m_name)
                    : m_session.take(frame, m_name);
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
    Session m_session{pad, "", ""};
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
        const auto merged =
            merge(Versions{.mine = std::move(text), .common = u"plan "}, Arrival{.text = std::move(there)});
        return std::pair(merged.text, !merged.missing.is_noop());
    };
    EXPECT_EQ(opened(u"plan adas ", u"plan bens "), std::pair(std::u16string(u"plan bens adas "), true));
    EXPECT_EQ(opened(u"plan ", u"plan bens "), std::pair(std::u16string(u"plan bens "), false));
}

/// Everything happens in random order. The first person stays connected, while the others come and go.
TEST(NoteSessions, EndWithEveryWordOnce) {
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
                text.erase(text.find(word), word.size());
                written[who].pop_back();
                std::erase(words, word);
                writer.write(text);
            } else {
                auto word = std::u16string{char16_t(0xa000 + step), below(3) ? u' ' : u'\n'};
                const auto gap = text.find_first_of(u" \n", below(text.size() + 1));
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
        std::size_t length = 0;
        const auto& text = writers.front().text();
        for (const auto& word : words) {
            length += word.size();
            EXPECT_TRUE(text.contains(word)) << "seed " << seed;
        }
        EXPECT_EQ(text.size(), length) << "seed " << seed;
        for (const auto& writer : writers)
            EXPECT_EQ(writer.text(), text) << "seed " << seed;
    }
}

/// Each person starts typing where their caret is, often in the middle of a word that somebody else is
/// writing.
TEST(NoteSessions, KeepWordsWholeThatSeveralWriteAtOnePlace) {
    const std::u16string words[] = {u"letters ", u"DIFFERENT ", u"1234567 "};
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

    // Ben's PC slept while Ada went on, and nobody noticed.
    ada.write(u"plan\ncall the doctor\nbuy the milk\nwater the flowers\n");
    for (int frame = 0; frame < 10; ++frame) {
        ada.send_one();
        ada.receive_one();
    }
    EXPECT_EQ(meet_again(ada.text(), u"plan\nbuy the milk\n"), u"plan\nbuy the milk\nwater the flowers\n");
}

} // namespace velmo::notes
