#include "core/base64url.h"
#include "messenger/notes/session.h"
#include "messenger/notes/stored_note.h"
#include "server/pads.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <array>
#include <deque>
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
    std::int64_t now() const { return m_now; }
    void after(std::int64_t pause, std::function<void()> step) {
        m_steps.emplace(std::pair(m_now + pause, ++m_count), std::move(step));
    }
    void pass(std::int64_t time) {
        const auto end = m_now + time;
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

class PC final : public server::Connection {
public:
    using Others = std::vector<std::unique_ptr<PC>>;
    PC(World& world, server::Pads& pads, Others& all, std::string name)
        : m_world(world), m_pads(pads), m_all(all), m_name(std::move(name)) {}

    bool online = true, running = true;

    bool is_open() const { return m_open != nullptr; }
    const StoredNote& stored() const { return m_stored; }
    std::u16string text() {
        m_open->take_edit();
        return m_open->text();
    }
    void open() {
        m_open = std::make_shared<Session>(pad, m_stored.text, m_stored.known);
        m_open->set_unsent(m_stored.unsent);
        send(m_open->join());
    }
    void close() override {
        if (!m_open)
            return;
        m_open->leave();
        send({{"t", "pad-leave"}, {"pad", pad}});
        save();
        m_open.reset();
        if (m_stored.unsent)
            publish();
    }
    void write(const std::u16string& now) {
        Session::Frames frames;
        m_open->take_edit();
        ASSERT_TRUE(m_open->edit(textop::diff(m_open->text(), now), frames));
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
    void end() {
        m_open.reset();
        disconnect();
        running = false;
    }

private:
    struct Copy {
        std::string writer;
        Envelope envelope;
    };
    bool is_linked() const { return online && running; }
    std::int64_t way() { return 1 + static_cast<std::int64_t>(m_world.dice() % 12); }

    void connect() {
        m_world.after(20, [this, link = ++m_link] {
            if (link != m_link || !is_linked())
                return;
            fetch();
            if (m_open)
                send(m_open->join());
            else
                take_copies();
        });
    }
    void disconnect() {
        ++m_link;
        m_pads.leave_all(*this);
        if (m_open) {
            m_open->disconnect();
            save_soon();
        }
    }

    /// Frames arrive in their order, or with the link not at all.
    void on_its_way(std::int64_t& last, std::function<void()> arrive) {
        last = std::max(last, m_world.now() + way());
        m_world.after(last - m_world.now(), [this, link = m_link, arrive = std::move(arrive)] {
            if (link == m_link && is_linked())
                arrive();
        });
    }
    void send(const json::Object& frame) {
        if (is_linked())
            on_its_way(m_last_up, [this, frame] { m_pads.receive(*this, m_name, frame); });
    }
    void send_all(const Session::Frames& frames) {
        for (const auto& frame : frames)
            send(frame);
    }
    void send_text(std::string frame) override {
        on_its_way(m_last_down, [this, frame = std::move(frame)] {
            if (m_open)
                receive(json::parse_object(frame).value());
        });
    }
    void receive(const json::Object& frame) {
        const auto arrived = arrival(frame);
        if (!arrived) {
            const bool comes_or_goes = frame.text("t") == "pad-people";
            if (comes_or_goes)
                m_open->mark_known();
            auto outcome = m_open->on_frame(frame, m_name);
            if (const auto meeting = std::move(outcome.meeting))
                outcome = m_open->settle(*meeting, merge(*meeting));
            if (comes_or_goes)
                m_open->mark_known();
            return follow(outcome);
        }
        merge_copies();
        m_open->mark_known();
        const auto versions = m_open->versions(*arrived);
        follow(m_open->load(versions, *arrived, merge(versions, *arrived), m_name));
    }
    void follow(const Session::Outcome& outcome) {
        using Join = Session::Outcome::Join;
        send_all(outcome.frames);
        if (outcome.join == Join::Now)
            send(m_open->join());
        else if (outcome.join != Join::No)
            m_world.after(outcome.join == Join::Soon ? 1000 : 3000, [this, note = m_open] {
                if (note == m_open && !note->joining() && !note->connected())
                    send(note->join());
            });
        if (outcome.text)
            save_soon();
        if (m_open->unsent())
            for (const auto& newcomer : outcome.newcomers)
                deliver(newcomer, copy_for_newcomer(empty_copy(), {.text = m_open->text(),
                                                                   .known = m_open->known(),
                                                                   .common = m_stored.common}));
    }

    void save_soon() {
        m_world.after(800, [this, note = m_open] {
            if (note == m_open)
                save();
        });
    }
    void save() {
        m_open->mark_known();
        m_stored.text = m_open->text();
        m_stored.known = m_open->known();
        m_stored.unsent = m_open->unsent();
    }

    Envelope empty_copy() const {
        auto copy = Envelope::make(EnvelopeType::Note);
        copy.ts = m_world.now();
        return copy;
    }
    void publish() {
        if (!is_linked())
            return;
        const auto copy = notes::publish(empty_copy(), m_stored);
        for (const auto& other : m_all)
            if (other.get() != this)
                deliver(other->m_name, copy);
    }
    void deliver(const std::string& account, const Envelope& copy) {
        const auto& other = *std::ranges::find(m_all, account, [](const auto& pc) { return pc->m_name; });
        other->m_mailbox.push_back({m_name, copy});
        other->fetch();
    }
    void fetch() {
        if (is_linked())
            m_world.after(way(), [this, link = m_link] {
                if (link != m_link || m_mailbox.empty())
                    return;
                for (auto& copy : std::exchange(m_mailbox, {})) {
                    std::erase_if(m_copies, [&](const Copy& older) { return older.writer == copy.writer; });
                    m_copies.push_back(std::move(copy));
                }
                const bool is_there = m_open && m_open->connected();
                m_world.after(!is_there ? 0 : m_open->is_first() ? 1000 : 4000, [this] { take_copies(); });
            });
    }
    void take_copies() {
        if (!running)
            return;
        merge_copies();
        if (!m_open && m_stored.unsent)
            m_world.after(1000 + m_world.dice() % 3000, [this] {
                if (running && !m_open && m_stored.unsent)
                    publish();
            });
    }
    void merge_copies() {
        for (const auto& copy : std::exchange(m_copies, {})) {
            if (m_open)
                save();
            const auto before = m_stored.text;
            m_stored = with_copy(m_stored, copy.envelope);
            if (!m_open)
                continue;
            m_open->set_known(m_stored.known);
            m_open->set_unsent(m_stored.unsent);
            follow(m_open->take_in(before, diff(before, m_stored.text)));
        }
    }

    std::string own_address() const override { return {}; }
    std::size_t backlog() const override { return 0; }
    void cut() override {}
    void abandon() override {}

    World& m_world;
    server::Pads& m_pads;
    Others& m_all;
    const std::string m_name;
    int m_link = 0;
    std::int64_t m_last_up = 0, m_last_down = 0;
    std::shared_ptr<Session> m_open;
    StoredNote m_stored;
    std::deque<Copy> m_mailbox; ///< on the server
    std::deque<Copy> m_copies;  ///< that wait to be merged
};

using Lines = std::vector<std::vector<std::string>>;

Lines lines_of(std::u16string_view text) {
    Lines lines{{}};
    std::string word;
    for (const char unit : textop::utf16_to_string(text) + "\n") {
        if (unit != ' ' && unit != '\n')
            word += unit;
        else if (!word.empty())
            lines.back().push_back(std::exchange(word, {}));
        if (unit == '\n' && !lines.back().empty())
            lines.emplace_back();
    }
    lines.pop_back();
    return lines;
}

std::u16string text_of(const Lines& lines) {
    std::string text;
    for (const auto& line : lines)
        if (!line.empty())
            text += fmt::format("{}{}", text.empty() ? "" : "\n", fmt::join(line, " "));
    return textop::string_to_utf16(text);
}

/// What came of the words that somebody wrote or deleted.
struct Faults {
    int lost = 0, differ = 0, doubled = 0, returned = 0, torn = 0, joined = 0, mixed = 0;
};

/// Sentences that have words or beginnings in common, as people's do. An asterisk is a word of its own.
constexpr std::string_view sentences[] = {"tea",           "teabags",          "1 *",
                                          "10 *",          "I bought a *",     "and a new * for the kitchen",
                                          "the * is here", "the new * is old", "a *"};

/// Each word stands there once, and is known by whoever wrote it and when. Sentences are written as lines of
/// their own, and only whole ones are deleted.
class History {
public:
    explicit History(unsigned seed) : m_world(seed) {
        for (unsigned i = 0; i < 2 + seed % 4; ++i)
            m_people.push_back(
                std::make_unique<PC>(m_world, m_pads, m_people, std::string(1, char('a' + i))));
    }

    void run(Faults& faults) {
        for (int step = 0; step < 35; ++step) {
            act(step);
            const auto pause = below(10);
            m_world.pass(static_cast<std::int64_t>(pause == 0  ? 1000 + below(3500)
                                                   : pause < 4 ? 100 + below(900)
                                                               : below(100)));
        }
        for (const auto& person : m_people) {
            if (!person->running)
                person->start();
            person->set_link(true);
        }
        m_world.pass(15'000);
        for (const auto& person : m_people)
            person->close();
        m_world.pass(60'000);
        count(faults);
    }

private:
    std::size_t below(std::size_t limit) { return m_world.dice() % limit; }

    void act(int step) {
        if (below(30) == 0)
            return restart_server();
        const auto who = below(m_people.size());
        auto& person = *m_people[who];
        const auto what = below(100);
        if (!person.running) {
            if (what < 60)
                person.start();
        } else if (what < 8) {
            person.set_link(!person.online);
        } else if (what < 15) {
            if (what < 11)
                m_world.pass(1000); // killed when the text is stored
            else
                person.close();
            person.end();
        } else if (!person.is_open()) {
            person.open();
        } else if (what < 30) {
            person.close();
        } else {
            auto lines = lines_of(person.text());
            if (what < 45)
                erase(person, lines);
            else if (below(3) == 0)
                write_sentence(person, lines, fmt::format("{}{}", char('a' + who), step));
            else
                write(person, lines, fmt::format("{}{}", char('a' + who), step), what < 75);
        }
    }
    /// The new server knows no notes, and people come back in any order.
    void restart_server() {
        std::vector<PC*> online;
        for (const auto& person : m_people)
            if (person->online)
                online.push_back(person.get());
        for (auto* person : online)
            person->set_link(false);
        m_pads = {};
        std::ranges::shuffle(online, m_world.dice);
        for (auto* person : online) {
            person->set_link(true);
            m_world.pass(static_cast<std::int64_t>(below(100)));
        }
    }
    void erase(PC& person, Lines& lines) {
        if (lines.empty())
            return;
        auto& line = lines[below(lines.size())];
        if (m_sentences.erase(line) > 0) {
            m_deleted_sentences.insert(line);
            line.clear();
            return person.write(text_of(lines));
        }
        const auto word = line.begin() + static_cast<std::ptrdiff_t>(below(line.size()));
        if (m_words.erase(*word) == 0)
            return;
        m_deleted.insert(*word);
        line.erase(word);
        person.write(text_of(lines));
    }
    /// In two steps: others may get one half.
    void write(PC& person, Lines& lines, const std::string& half, bool as_line) {
        const auto word = half + "z";
        if (lines.empty() || as_line) {
            lines.insert(lines.begin() + static_cast<std::ptrdiff_t>(below(lines.size() + 1)), {half});
            m_words[word] = ++m_lines;
        } else {
            auto& line = lines[below(lines.size())];
            const auto before = below(line.size());
            const auto known = m_words.find(line[before]);
            if (known == m_words.end())
                return;
            m_words[word] = known->second;
            line.insert(line.begin() + static_cast<std::ptrdiff_t>(before) + 1, half);
        }
        person.write(text_of(lines));
        m_world.pass(static_cast<std::int64_t>(below(150)));
        auto text = person.text();
        const auto found = text.find(textop::string_to_utf16(half));
        ASSERT_NE(found, text.npos);
        person.write(text.insert(found + half.size(), 1, u'z'));
    }

    void write_sentence(PC& person, Lines& lines, const std::string& word) {
        std::string sentence(sentences[below(std::size(sentences))]);
        if (const auto star = sentence.find('*'); star != sentence.npos)
            sentence.replace(star, 1, word);
        const auto words = lines_of(textop::string_to_utf16(sentence)).front();
        if (m_deleted_sentences.contains(words))
            return;
        m_sentences.insert(words);
        auto length = 1 + below(sentence.size());
        while (sentence[length - 1] == ' ')
            --length;
        const auto begun = textop::string_to_utf16(sentence.substr(0, length));
        lines.insert(lines.begin() + static_cast<std::ptrdiff_t>(below(lines.size() + 1)),
                     lines_of(begun).front());
        person.write(text_of(lines));
        m_world.pass(static_cast<std::int64_t>(below(150)));
        auto text = u"\n" + person.text() + u"\n";
        if (const auto found = text.find(u"\n" + begun + u"\n"); found != text.npos)
            person.write(text.insert(found + 1 + length, textop::string_to_utf16(sentence.substr(length)))
                             .substr(1, text.size() - 2));
    }

    void count(Faults& faults) const {
        const auto& text = m_people.front()->stored().text;
        std::map<std::string, int> found;
        std::map<int, std::set<std::size_t>> places; // of each line's words
        bool joined = false;
        const auto lines = lines_of(text);
        for (std::size_t i = 0; i < lines.size(); ++i) {
            std::set<int> here;
            for (const auto& word : lines[i]) {
                ++found[word];
                if (const auto known = m_words.find(word); known != m_words.end()) {
                    here.insert(known->second);
                    places[known->second].insert(i);
                }
            }
            joined |= here.size() > 1;
        }
        const auto any = [](const auto& range, auto condition) {
            return std::ranges::any_of(range, condition);
        };
        faults.lost += any(m_words, [&](const auto& word) { return !found.contains(word.first); });
        faults.differ += any(m_people, [&](const auto& person) { return person->stored().text != text; });
        faults.doubled += any(found, [&](const auto& word) {
            return word.second > 1 && (m_words.contains(word.first) || m_deleted.contains(word.first));
        });
        faults.returned += any(m_deleted, [&](const auto& word) { return found.contains(word); });
        faults.torn += any(places, [](const auto& line) { return line.second.size() > 1; });
        faults.joined += joined;
        faults.mixed += any(m_sentences, [&](const auto& sentence) {
            return std::ranges::find(lines, sentence) == lines.end();
        });
    }

    World m_world;
    server::Pads m_pads;
    PC::Others m_people;
    std::map<std::string, int> m_words; ///< and the line in which each was written
    std::set<std::string> m_deleted;
    std::set<std::vector<std::string>> m_sentences, m_deleted_sentences;
    int m_lines = 0;
};

} // namespace

TEST(NoteHistories, LoseNoWordAndEndWithOneText) {
    Faults faults;
    for (unsigned seed = 0; seed < 1000; ++seed)
        History(seed).run(faults);
    // One in ten thousand lost something once.
    for (const unsigned seed : {7007453, 7139224, 7155627, 7183439, 7184473})
        History(seed).run(faults);
    EXPECT_EQ(faults.lost, 0);
    EXPECT_EQ(faults.differ, 0);
    // Nobody can know everything when links break, and then words stay.
    EXPECT_LE(faults.doubled, 20);
    EXPECT_LE(faults.returned, 100);
    EXPECT_LE(faults.torn, 50);
    EXPECT_LE(faults.joined, 10);
    EXPECT_LE(faults.mixed, 50);
}

} // namespace velmo::notes
