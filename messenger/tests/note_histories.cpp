#include "core/base64url.h"
#include "messenger/notes/session.h"
#include "server/pads.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <map>
#include <random>
#include <set>

/// Two to five people write a note together, go offline, quit and are killed, in any order. Time passes at
/// once, so that hundreds of such histories take a second. What a PC does here in a few lines is what
/// notes::LiveNote does with threads, timers and a database.
namespace velmo::notes {
namespace {

const std::string pad = b64url(std::array<unsigned char, 32>{});

class World {
public:
    std::mt19937 dice;

    explicit World(unsigned seed) : dice(seed) {}
    std::size_t below(std::size_t limit) { return dice() % limit; }
    std::int64_t now() const { return m_now; }
    void after(std::int64_t pause, std::function<void()> step) {
        m_steps.emplace(std::pair(m_now + pause, ++m_count), std::move(step));
    }
    void pass(std::size_t time) {
        const auto end = m_now + static_cast<std::int64_t>(time);
        while (!m_steps.empty() && m_steps.begin()->first.first <= end) {
            const auto next = m_steps.extract(m_steps.begin());
            m_now = next.key().first;
            next.mapped()();
        }
        m_now = end;
    }

private:
    std::int64_t m_now = 1'000'000;
    std::int64_t m_count = 0;
    std::map<std::pair<std::int64_t, std::int64_t>, std::function<void()>> m_steps;
};

TextOp change(std::size_t length, std::size_t at, std::size_t removed, std::u16string_view inserted) {
    TextOp op;
    op.retain(at);
    op.insert(inserted);
    op.remove(removed);
    op.retain(length - at - removed);
    return op;
}

/// A foreign server may drop what it doesn't know.
enum class Server : std::uint8_t { KnowsNames, KnowsNone };

class PC final : public server::Connection {
public:
    using Others = std::vector<std::unique_ptr<PC>>;
    PC(World& world, server::Pads& pads, Others& all, std::string name, Server server)
        : m_server(server), m_world(world), m_pads(pads), m_all(all), m_name(std::move(name)) {}

    bool online = true, running = true;

    bool is_open() const { return m_is_open; }
    const SharedText& text() const { return m_session->note().text; }
    void open() {
        m_is_open = true;
        send(m_session->join());
    }
    void close() override {
        if (!std::exchange(m_is_open, false))
            return;
        send(m_session->leave());
        tell();
        save();
    }
    void edit(std::size_t at, std::size_t removed, std::u16string_view inserted) {
        m_session->take_edit();
        Session::Frames frames;
        ASSERT_TRUE(m_session->edit(change(text().units().size(), at, removed, inserted), frames));
        send_all(frames);
        save_soon();
    }
    void set_link(bool is_on) {
        online = is_on;
        is_on ? connect() : disconnect();
    }
    void start() {
        running = true;
        connect();
    }
    /// What wasn't stored is gone.
    void kill() {
        running = m_is_open = false;
        disconnect();
        m_session = std::make_shared<Session>(pad, m_stored);
    }

private:
    bool is_linked() const { return online && running; }
    std::int64_t way() { return 1 + static_cast<std::int64_t>(m_world.below(12)); }

    void connect() {
        m_world.after(20, [this, link = ++m_link] {
            if (link != m_link || !is_linked())
                return;
            fetch();
            if (m_is_open)
                send(m_session->join());
            else
                tell();
        });
    }
    void disconnect() {
        ++m_link;
        m_pads.leave_all(*this);
        m_session->disconnect();
    }

    /// Frames arrive in their order, or with the link not at all.
    void on_its_way(std::int64_t& last, std::function<void()> arrive) {
        last = std::max(last, m_world.now() + way());
        m_world.after(last - m_world.now(), [this, link = m_link, arrive = std::move(arrive)] {
            if (link == m_link && is_linked())
                arrive();
        });
    }
    json::Object understood(const json::Object& frame) const {
        json::Object rest;
        for (const auto& [key, value] : frame.members())
            if (key != "runs" || m_server == Server::KnowsNames)
                rest.set(key, value);
        return rest;
    }
    void send(const json::Object& frame) {
        if (is_linked())
            on_its_way(m_last_up,
                       [this, frame = understood(frame)] { m_pads.receive(*this, m_name, frame); });
    }
    void send_all(const Session::Frames& frames) {
        for (const auto& frame : frames)
            send(frame);
    }
    void send_text(std::string frame) override {
        on_its_way(m_last_down, [this, frame = std::move(frame)] {
            if (m_is_open)
                follow(m_session->on_frame(understood(json::parse_object(frame).value()), m_name));
        });
    }
    void follow(const Session::Outcome& outcome) {
        send_all(outcome.frames);
        if (outcome.joins_later)
            m_world.after(3000, [this, session = m_session] {
                if (session == m_session && m_is_open && !session->joining() && !session->connected())
                    send(session->join());
            });
        if (outcome.text)
            save_soon();
    }

    void save_soon() {
        m_world.after(800, [this, session = m_session] {
            if (session == m_session)
                save();
        });
        m_world.after(4000, [this, changes = ++m_changes] {
            if (changes == m_changes)
                tell();
        });
    }
    void save() { m_stored = m_session->note(); }

    void tell() {
        if (!is_linked() || (m_is_open && !m_session->is_apart()) || !m_session->note().unsent)
            return;
        auto copy = Envelope::make(EnvelopeType::Note);
        copy.ts = m_world.now();
        copy = m_session->publish(copy);
        save();
        for (const auto& other : m_all)
            if (other.get() != this) {
                other->m_mailbox[m_name] = copy;
                other->fetch();
            }
    }
    void fetch() {
        if (is_linked())
            m_world.after(way(), [this, link = m_link] {
                if (link != m_link || m_mailbox.empty())
                    return;
                for (const auto& [writer, copy] : std::exchange(m_mailbox, {}))
                    follow(m_session->take_copy(copy));
                save();
                m_world.after(1000 + static_cast<std::int64_t>(m_world.below(3000)), [this] { tell(); });
            });
    }

    std::string own_address() const override { return {}; }
    std::size_t backlog() const override { return 0; }
    void cut() override {}
    void abandon() override {}

    const Server m_server;
    World& m_world;
    server::Pads& m_pads;
    Others& m_all;
    const std::string m_name;
    bool m_is_open = false;
    int m_link = 0, m_changes = 0;
    std::int64_t m_last_up = 0, m_last_down = 0;
    StoredNote m_stored;
    std::shared_ptr<Session> m_session = std::make_shared<Session>(pad, m_stored);
    std::map<std::string, Envelope> m_mailbox; ///< on the server, by their writers
};

using Words = std::vector<std::u16string>;

bool is_space(char16_t unit) { return unit == ' ' || unit == '\n'; }

std::vector<Words> lines_of(std::u16string_view text) {
    std::vector<Words> lines(1);
    std::u16string word;
    for (const auto unit : std::u16string(text) + u'\n') {
        if (!is_space(unit))
            word += unit;
        else if (!word.empty())
            lines.back().push_back(std::exchange(word, {}));
        if (unit == '\n' && !lines.back().empty())
            lines.emplace_back();
    }
    lines.pop_back();
    return lines;
}

/// In how many histories something came of the text that nobody wanted.
struct Faults {
    int lost = 0, mixed = 0, returned = 0, doubled = 0, differ = 0;
    bool operator==(const Faults&) const = default;
};
void PrintTo(const Faults& faults, std::ostream* out) {
    *out << fmt::format("lost {}, mixed {}, returned {}, doubled {}, differ {}", faults.lost, faults.mixed,
                        faults.returned, faults.doubled, faults.differ);
}

/// Sentences that have words or beginnings in common, as people's do. An asterisk is a word of its own.
/// Without it, a line may stand there several times.
constexpr std::u16string_view sentences[] = {u"1 *",           u"10 *",
                                             u"I bought a *",  u"and a new * for the kitchen",
                                             u"the * is here", u"the new * is old",
                                             u"a *",           u"买*茶叶",
                                             u"tea",           u"teabags",
                                             u"买茶"};

/// Everybody writes and deletes lines, sometimes words in the lines of others.
class History {
public:
    explicit History(unsigned seed, Server server = Server::KnowsNames) : m_world(seed) {
        for (unsigned i = 0; i < 2 + seed % 4; ++i)
            m_people.push_back(
                std::make_unique<PC>(m_world, m_pads, m_people, std::string(1, char('a' + i)), server));
    }

    void run(Faults& faults) {
        for (int step = 0; step < 40; ++step) {
            act(step);
            const auto pause = below(10);
            m_world.pass(pause == 0 ? 1000 + below(3500) : pause < 4 ? 100 + below(900) : below(100));
        }
        for (const auto& pc : m_people) {
            if (!pc->running)
                pc->start();
            if (!pc->online)
                pc->set_link(true);
        }
        m_world.pass(15'000);
        for (const auto& pc : m_people)
            pc->close();
        m_world.pass(60'000);
        count(faults);
    }

private:
    struct Line {
        std::u16string text;
        LetterName first; ///< tells lines with the same text apart
        bool is_deleted = false;
    };
    std::size_t below(std::size_t limit) { return m_world.below(limit); }

    void act(int step) {
        if (below(30) == 0)
            return restart_server();
        auto& pc = *m_people[below(m_people.size())];
        const auto what = below(100);
        if (!pc.running) {
            if (what < 60)
                pc.start();
        } else if (what < 8) {
            pc.set_link(!pc.online);
        } else if (what < 12) {
            m_world.pass(1000); // until the text is stored
            pc.kill();
        } else if (!pc.is_open()) {
            pc.open();
        } else if (what < 25) {
            pc.close();
        } else if (what < 45) {
            erase(pc);
        } else if (what < 60) {
            below(3) == 0 ? replace_word(pc, step) : add_word(pc, step);
        } else {
            write(pc);
        }
    }
    /// The new server knows no notes, and people come back in any order.
    void restart_server() {
        std::vector<PC*> online;
        for (const auto& pc : m_people)
            if (pc->online)
                online.push_back(pc.get());
        for (auto* pc : online)
            pc->set_link(false);
        m_pads = {};
        std::ranges::shuffle(online, m_world.dice);
        for (auto* pc : online) {
            pc->set_link(true);
            m_world.pass(below(100));
        }
    }
    /// Somebody presses Enter at the end of a line, or writes in front of one. Somebody else may do the same
    /// at that moment.
    void write(PC& pc) {
        struct Begun {
            PC* pc;
            std::u16string rest;
            LetterName last;
        };
        std::vector<Begun> begun;
        const auto place = below(100);
        auto& other = *m_people[below(m_people.size())];
        for (auto* writer : {&pc, &other}) {
            if (writer == &other && (&pc == &other || !other.running || !other.is_open() || below(3) > 0))
                continue;
            std::u16string sentence(sentences[below(std::size(sentences))]);
            if (const auto star = sentence.find(u'*'); star != sentence.npos) {
                sentence.replace(star, 1, 1, static_cast<char16_t>(u'A' + m_lines.size() % 26));
                sentence.insert(star + 1, 1, static_cast<char16_t>(u'a' + m_lines.size() / 26));
            }
            const auto text = writer->text().units();
            std::vector<std::size_t> starts{0};
            for (std::size_t i = 0; i < text.size(); ++i)
                if (text[i] == '\n')
                    starts.push_back(i + 1);
            const auto start = starts[place % starts.size()];
            const auto half = sentence.substr(0, 1 + below(sentence.size()));
            if (start > 0 && below(2) == 0)
                writer->edit(start - 1, 0, u"\n" + half);
            else
                writer->edit(start, 0, half + u"\n");
            const auto& now = writer->text();
            m_lines.push_back({sentence, now.name_at(start)});
            begun.push_back({writer, sentence.substr(half.size()), now.name_at(start + half.size() - 1)});
        }
        // The rest follows when others may have written something.
        m_world.pass(below(150));
        for (const auto& [writer, rest, last] : begun) {
            const auto caret = place_of(*writer, last);
            if (!rest.empty() && caret)
                writer->edit(*caret + 1, 0, rest);
            else
                EXPECT_TRUE(caret);
        }
    }
    static std::optional<std::size_t> place_of(const PC& pc, LetterName name) {
        for (std::size_t at = 0; at < pc.text().units().size(); ++at)
            if (pc.text().name_at(at) == name)
                return at;
        return std::nullopt;
    }
    /// Adds a word somewhere in a line.
    void add_word(PC& pc, int step) {
        const auto text = pc.text().units();
        std::vector<std::size_t> ends;
        for (std::size_t i = 1; i < text.size(); ++i)
            if (is_space(text[i]) && !is_space(text[i - 1]))
                ends.push_back(i);
        if (ends.empty())
            return;
        const std::u16string word{u'#', static_cast<char16_t>(u'A' + step)};
        pc.edit(ends[below(ends.size())], 0, u" " + word);
        m_words.push_back(word);
    }
    /// Pastes a word over one that somebody has added, and that begins alike. Somebody else may do the same.
    void replace_word(PC& pc, int step) {
        const auto text = pc.text().units();
        const auto at = text.find(u'#', below(text.size() + 1));
        if (at == text.npos)
            return;
        const std::u16string word{u'#', static_cast<char16_t>(u'A' + step)};
        pc.edit(at + 1, 1, word.substr(1));
        std::erase(m_words, text.substr(at, 2));
        m_words.push_back(word);
    }
    void erase(PC& pc) {
        if (m_lines.empty())
            return;
        auto& line = m_lines[below(m_lines.size())];
        const auto at = place_of(pc, line.first);
        const auto text = line.text + u'\n';
        if (!at || pc.text().units().substr(*at, text.size()) != text)
            return; // it isn't there, or not all of it yet
        line.is_deleted = true;
        const bool with_break_before = *at > 0 && below(2) == 0;
        pc.edit(*at - with_break_before, text.size(), {});
        if (below(5) > 0)
            return;
        // They didn't mean it. Undoing writes the line again.
        m_world.pass(below(2) * below(2000));
        if (!pc.running || !pc.is_open())
            return;
        const auto now = pc.text().units();
        const auto start = std::min(now.rfind(u'\n', std::min(*at, now.size())) + 1, now.size());
        pc.edit(start, 0, text);
        m_lines.push_back({line.text, pc.text().name_at(start)});
    }

    void count(Faults& faults) const {
        // How many of each there should be, less those that there are.
        std::map<std::u16string, int> words;
        std::map<Words, int> lines;
        std::set<Words> deleted;
        for (const auto& word : m_words)
            ++words[word];
        for (const auto& line : m_lines) {
            const auto sentence = lines_of(line.text).front();
            if (line.is_deleted) {
                deleted.insert(sentence);
                continue;
            }
            ++lines[sentence];
            for (const auto& word : sentence)
                ++words[word];
        }
        const auto& text = m_people.back()->text().units();
        for (auto& line : lines_of(text)) {
            for (const auto& word : line)
                --words[word];
            std::erase_if(line, [](const std::u16string& word) { return word.starts_with(u'#'); });
            if (!line.empty()) // what others added to a deleted line remains
                --lines[line];
        }
        const auto any = [](const auto& range, auto condition) {
            return std::ranges::any_of(range, condition);
        };
        faults.lost += any(words, [](const auto& word) { return word.second > 0; });
        faults.mixed += any(lines, [](const auto& line) { return line.second > 0; });
        faults.returned +=
            any(lines, [&](const auto& line) { return line.second < 0 && deleted.contains(line.first); });
        faults.doubled += any(words, [](const auto& word) { return word.second < 0; });
        faults.differ += any(m_people, [&](const auto& pc) { return pc->text().units() != text; });
    }

    World m_world;
    server::Pads m_pads;
    PC::Others m_people;
    std::vector<Line> m_lines;
    std::vector<std::u16string> m_words; ///< added to lines
};

/// VELMO_NOTE_HISTORIES=FIRST,COUNT plays others.
std::pair<unsigned, unsigned> histories() {
    unsigned first = 0, count = 1000;
    if (const char* given = std::getenv("VELMO_NOTE_HISTORIES"))
        std::sscanf(given, "%u,%u", &first, &count);
    return {first, count};
}

void play(Server server) {
    const auto [first, count] = histories();
    Faults faults;
    for (auto seed = first; seed < first + count; ++seed) {
        const auto before = faults;
        History(seed, server).run(faults);
        EXPECT_EQ(faults, before) << "seed " << seed;
    }
}

} // namespace

TEST(NoteHistories, LoseAndMixNothingAndEndWithOneText) { play(Server::KnowsNames); }

/// Then people only hear of each other by copies.
TEST(NoteHistories, AreAsExactThroughAServerThatKnowsNoNames) { play(Server::KnowsNone); }

} // namespace velmo::notes
