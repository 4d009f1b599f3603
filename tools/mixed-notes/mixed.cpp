#include "person.h"
#include <fmt/ranges.h>
#include <set>
#include <cstdio>
namespace velmo::mixed { namespace {
unsigned g_older = 1;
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
    int lost = 0, differ = 0, doubled = 0, returned = 0, torn = 0, joined = 0;
};

/// Each word stands there once, and is known by whoever wrote it and when.
class History {
public:
    explicit History(unsigned seed) : m_world(seed) {
        for (unsigned i = 0; i < 2 + seed % 4; ++i)
            m_people.push_back(
                (i < g_older ? older : newer)(m_world, m_pads, m_people, std::string(1, char('a' + i))));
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
            person.kill();
        } else if (!person.is_open()) {
            person.open();
        } else if (what < 30) {
            person.close();
        } else {
            auto lines = lines_of(person.text());
            if (what < 45)
                erase(person, lines);
            else
                write(person, lines, fmt::format("{}{}", char('a' + who), step), what < 75);
        }
    }
    void erase(Person& person, Lines& lines) {
        if (lines.empty())
            return;
        auto& line = lines[below(lines.size())];
        const auto word = line.begin() + static_cast<std::ptrdiff_t>(below(line.size()));
        if (m_words.erase(*word) == 0)
            return;
        m_deleted.insert(*word);
        line.erase(word);
        person.write(text_of(lines));
    }
    /// In two steps: others may get one half.
    void write(Person& person, Lines& lines, const std::string& half, bool as_line) {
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
        if (found == text.npos) return;
        person.write(text.insert(found + half.size(), 1, u'z'));
    }

    void count(Faults& faults) const {
        const auto& text = m_people.front()->text();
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
        if (std::getenv("DUMP")) { std::printf("%s\n", textop::utf16_to_string(text).c_str()); for (auto& [w,l]: m_words) std::printf("%s:%d ", w.c_str(), l); std::puts(""); }
        const auto any = [](const auto& range, auto condition) {
            return std::ranges::any_of(range, condition);
        };
        faults.lost += any(m_words, [&](const auto& word) { return !found.contains(word.first); });
        faults.differ += any(m_people, [&](const auto& person) { return person->text() != text; });
        faults.doubled += any(found, [](const auto& word) { return word.second > 1; });
        faults.returned += any(m_deleted, [&](const auto& word) { return found.contains(word); });
        faults.torn += any(places, [](const auto& line) { return line.second.size() > 1; });
        faults.joined += joined;
    }

    World m_world;
    server::Pads m_pads;
    Person::Others m_people;
    std::map<std::string, int> m_words; ///< and the line in which each was written
    std::set<std::string> m_deleted;
    int m_lines = 0;
};


} }
int main(int n, char** a) { using namespace velmo::mixed; unsigned first=atoi(a[1]), count=atoi(a[2]); g_older=atoi(a[3]); Faults f; for (unsigned s=first;s<first+count;++s) { Faults b=f; History(s).run(f); if (n>4 && (f.lost>b.lost || f.differ > b.differ || f.joined>b.joined || f.torn>b.torn)) std::printf("seed %u people %u lost %d differ %d\n", s, 2+s%4, f.lost-b.lost, f.differ-b.differ); }
 std::printf("lost %d differ %d doubled %d returned %d torn %d joined %d\n", f.lost,f.differ,f.doubled,f.returned,f.torn,f.joined); }
