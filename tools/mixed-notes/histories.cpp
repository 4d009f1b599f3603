#include "messenger/notes/words.h"
#include "person.h"

#include <cstdlib>
#include <set>
#include <string_view>

namespace velmo::mixed {
namespace {

using notes::Word;

/// How many histories had at least one such fault.
struct Faults {
    int lost = 0, differ = 0, doubled = 0, returned = 0, torn = 0, joined = 0, mixed = 0, repeated = 0;
};

/// Without the dots behind them.
std::vector<Word> words_of(std::u16string_view text) {
    auto words = notes::words_of(text);
    for (auto& word : words)
        while (word.text.ends_with(u'.')) {
            word.text.remove_suffix(1);
            --word.end;
        }
    return words;
}

/// The words of a text, in their lines.
std::u16string read(std::u16string_view text) {
    std::u16string words;
    std::size_t line = std::size_t(-1);
    for (const auto& word : notes::words_of(text)) {
        words += word.line == line ? u' ' : u'\n';
        words += word.text;
        line = word.line;
    }
    return words;
}

/// Most words are unique, so that it is known who wrote them, and in which line.
class History {
public:
    History(unsigned seed, unsigned people, unsigned older_ones) : m_world(seed) {
        for (unsigned i = 0; i < people; ++i)
            m_people.push_back(
                (i < older_ones ? older : newer)(m_world, m_pads, m_people, std::string(1, char('a' + i))));
    }
    void tell() { m_world.is_told = true; }

    void play() {
        for (int step = 0; step < 35; ++step) {
            act(step);
            const auto pause = below(10);
            m_world.pass(static_cast<std::int64_t>(pause == 0  ? 1000 + below(3500)
                                                   : pause < 4 ? 100 + below(900)
                                                               : below(100)));
        }
        for (const auto& person : m_people) {
            if (!person->is_running)
                person->start();
            person->set_online(true);
        }
        m_world.pass(15'000);
        for (const auto& person : m_people)
            person->leave();
        m_world.pass(60'000);
        for (const auto& person : m_people)
            m_world.tell("{} ends with {}", person->name, shown(person->text()));
    }
    void count(Faults& faults) const;

private:
    std::size_t below(std::size_t limit) { return m_world.below(limit); }

    void act(int step) {
        auto& person = *m_people[below(m_people.size())];
        const auto what = below(100);
        if (!person.is_running) {
            if (what < 60)
                person.start();
        } else if (what < 8) {
            person.set_online(!person.is_online);
        } else if (what < 15) {
            if (what < 11)
                m_world.pass(1000); // until the text is stored
            else
                person.leave();
            person.kill();
        } else if (!person.is_open()) {
            person.open();
        } else if (what < 30) {
            person.leave();
        } else if (what < 45) {
            erase(person);
        } else {
            write(person, fmt::format("{}{}", person.name, step), what < 75);
        }
    }

    void edit(Person& person, std::size_t at, std::size_t removed, std::u16string_view inserted) {
        TextOp op;
        op.retain(at);
        op.insert(inserted);
        op.remove(removed);
        op.retain(person.text().size() - at - removed);
        person.edit(op);
        m_world.tell("{} writes {}", person.name, shown(person.text()));
    }
    /// Deletes a word with a space, or with its line.
    void erase(Person& person) {
        const auto text = person.text();
        const auto words = words_of(text);
        if (words.empty())
            return;
        const auto& word = words[below(words.size())];
        const auto name = textop::utf16_to_string(word.text);
        if (m_lines.erase(name) == 0)
            return;
        m_deleted.insert(name);
        const bool has_more = word.end < text.size(), follows = word.at > 0;
        const bool is_last = !has_more || text[word.end] == u'\n',
                   is_first = !follows || text[word.at - 1] == u'\n';
        const bool with_next = has_more && (!is_last || is_first);
        edit(person, word.at - (!with_next && follows), word.text.size() + (with_next || follows), {});
    }
    /// Writes a word in two steps, so that others may get one half. Many lines begin alike, and some end with
    /// a dot.
    void write(Person& person, const std::string& half, bool as_line) {
        const auto text = person.text();
        const auto words = words_of(text);
        const auto units = textop::string_to_utf16(half);
        if (words.empty() || as_line) {
            // Enter at the end of a line, or in front of the first one
            const auto place = below(words.size() + 1);
            const auto end = place == 0 ? 0 : std::min(text.find(u'\n', words[place - 1].at), text.size());
            constexpr std::string_view beginnings[] = {"", "", "the new ", "a ", "buy a ", "10 "};
            const auto beginning = beginnings[below(std::size(beginnings))];
            const auto line = textop::string_to_utf16(beginning) + units + (below(4) == 0 ? u"." : u"");
            edit(person, end, 0, text.empty() ? line : end == 0 ? line + u"\n" : u"\n" + line);
            m_lines[half + "z"] = ++m_count;
            m_beginnings[half + "z"] = beginning;
        } else {
            const auto& word = words[below(words.size())];
            const auto known = m_lines.find(textop::utf16_to_string(word.text));
            if (known == m_lines.end())
                return;
            m_lines[half + "z"] = known->second;
            edit(person, word.end, 0, u" " + units);
        }
        m_world.pass(static_cast<std::int64_t>(below(150)));
        const auto now = person.text();
        if (const auto found = now.find(units); found != now.npos)
            edit(person, found + units.size(), 0, u"z");
    }

    World m_world;
    server::Pads m_pads;
    Person::Others m_people;
    std::map<std::string, int> m_lines;                   ///< in which line each word was written
    std::map<std::string, std::string_view> m_beginnings; ///< what stood in front of a line's first word
    std::set<std::string> m_deleted;
    int m_count = 0;
};

void History::count(Faults& faults) const {
    const auto text = m_people.front()->text();
    const auto words = words_of(text);
    std::map<std::string, int> found;
    std::map<int, std::set<std::size_t>> places; // of each line's words
    std::map<std::size_t, std::set<int>> lines;  // that are in one now
    for (const auto& word : words) {
        const auto name = textop::utf16_to_string(word.text);
        ++found[name];
        if (const auto line = m_lines.find(name); line != m_lines.end()) {
            places[line->second].insert(word.line);
            lines[word.line].insert(line->second);
        }
    }
    const auto reads_alike = [&](const auto& person) { return read(person->text()) == read(text); };
    const auto any = [](const auto& range, auto condition) { return std::ranges::any_of(range, condition); };
    for (const auto& [word, line] : m_lines)
        if (found[word] != 1)
            m_world.tell("{} stands {} times", word, found[word]);
    faults.lost += any(m_lines, [&](const auto& word) { return found[word.first] == 0; });
    faults.differ += !std::ranges::all_of(m_people, reads_alike);
    faults.doubled += any(m_lines, [&](const auto& word) { return found[word.first] > 1; });
    faults.returned += any(m_deleted, [&](const auto& word) { return found[word] > 0; });
    faults.torn += any(places, [](const auto& line) { return line.second.size() > 1; });
    faults.joined += any(lines, [](const auto& line) { return line.second.size() > 1; });
    const auto now = textop::utf16_to_string(text);
    faults.mixed += any(m_beginnings, [&](const auto& line) {
        return found[line.first] > 0 && !now.contains(fmt::format("{}{}", line.second, line.first));
    });
    std::map<std::string, int> written; // of the common words
    for (const auto& [line, beginning] : m_beginnings)
        for (const auto& word : words_of(textop::string_to_utf16(beginning)))
            ++written[textop::utf16_to_string(word.text)];
    faults.repeated += any(written, [&](const auto& word) { return found[word.first] > word.second; });
}

std::string text_of(const Faults& faults) {
    return fmt::format("lost {} differ {} doubled {} returned {} torn {} joined {} mixed {} repeated {}",
                       faults.lost, faults.differ, faults.doubled, faults.returned, faults.torn,
                       faults.joined, faults.mixed, faults.repeated);
}

} // namespace
} // namespace velmo::mixed

/// FIRST COUNT OLDER [PEOPLE]: plays histories with so many older programs, among two to five people or so
/// many. A single history is told.
int main(int count, char** arguments) {
    using namespace velmo::mixed;
    const auto number = [&](int index) {
        return index < count ? static_cast<unsigned>(std::strtoul(arguments[index], nullptr, 10)) : 0;
    };
    const auto first = number(1), last = first + number(2), people = number(4);
    Faults all;
    for (auto seed = first; seed < last; ++seed) {
        History history(seed, people > 0 ? people : 2 + seed % 4, number(3));
        if (number(2) == 1)
            history.tell();
        history.play();
        Faults faults;
        history.count(faults);
        history.count(all);
        if (std::getenv("EACH") && (faults.lost || faults.differ || faults.torn || faults.joined))
            fmt::print("seed {} {}\n", seed, text_of(faults));
    }
    fmt::print("{}\n", text_of(all));
}
