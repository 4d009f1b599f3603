/*
 * Times a shared text in three situations: typing letter by letter through a server, reading a
 * stored copy, and merging two copies that were edited apart. Each starts from a note that is
 * grown by random edits to the length given as the benchmark's argument.
 */
#include "core/shared_text.h"

#include "core/verify.h"

#include <benchmark/benchmark.h>

#include <random>

/// A shared note as five people write it over months: new lines, corrections in old ones, deleted lines.
namespace velmo {

namespace {

// Replaces `removed` units at `at` in a text of `length` units. at + removed must not exceed
// length, or the last retain wraps around. With 10, 4 and 2 it keeps 4 units, inserts, removes 2
// and keeps the last 4.
TextOp change(std::size_t length, std::size_t at, std::size_t removed, std::u16string_view inserted) {
    TextOp op;
    op.retain(at);
    op.insert(inserted);
    op.remove(removed);
    op.retain(length - at - removed);
    return op;
}

SharedText note(std::size_t length) {
    // The fixed seed gives the same note in each run, which keeps results comparable.
    std::mt19937_64 dice(1);
    std::vector<LetterName> people;
    for (int i = 0; i < 5; ++i)
        people.push_back({dice(), 1});
    SharedText text;
    for (int edits = 1; text.units().size() < length; ++edits) {
        auto& who = people[dice() % people.size()];
        const auto size = text.units().size(), at = dice() % (size + 1);
        // Of ten edits, about five add a line of 21 to 60 units, three insert 1 to 8 units and two
        // delete up to 20. The note therefore grows and ends at most 59 units above the length.
        if (const auto what = dice() % 10; what < 5)
            text.edit(change(size, at, 0, std::u16string(20 + dice() % 40, u'x') + u'\n'), who);
        else if (what < 8)
            text.edit(change(size, at, 0, std::u16string(1 + dice() % 8, u'y')), who);
        else
            text.edit(change(size, at, std::min<std::size_t>(size - at, 1 + dice() % 20), {}), who);
        if (edits % 50 == 0) // somebody was killed, and writes under another name
            who = {dice(), 1};
    }
    return text;
}

/// A letter from one PC to another one, through the server, each of which has the text.
void type_letter(benchmark::State& state) {
    auto mine = note(state.range()), server = mine, theirs = mine;
    LetterName next{7, 1};
    auto caret = mine.units().size() / 2;
    for (auto _ : state) {
        mine.edit(change(mine.units().size(), caret++, 0, u"x"), next);
        // The edit and its names must both be taken before apply, while the server still lacks the
        // letter.
        const auto op = server.edit_to(mine).value();
        const auto names = mine.names_since(server);
        VERIFY(server.apply(op, names));
        VERIFY(theirs.merge(server));
    }
}

void read_copy(benchmark::State& state) {
    const auto text = note(state.range());
    const auto names = text.names();
    for (auto _ : state)
        VERIFY(SharedText::read(text.units(), names));
    state.counters["names"] = static_cast<double>(names.size());
}

void merge_copy(benchmark::State& state) {
    auto mine = note(state.range()), theirs = mine;
    LetterName next{7, 1}, other{8, 1};
    for (int i = 0; i < 20; ++i) {
        const auto size = mine.units().size(), length = theirs.units().size();
        mine.edit(change(size, size * i / 20, 0, u"one"), next);
        // Removes as many units as it inserts, so the length stays the same and the position
        // always leaves 5 units to remove.
        theirs.edit(change(length, length * i / 21, 5, u"other"), other);
    }
    for (auto _ : state) {
        // Each round needs a fresh copy, since a merged text has nothing left to merge. The
        // copying is timed too.
        auto text = mine;
        VERIFY(text.merge(theirs));
    }
}

BENCHMARK(type_letter)->Arg(2'000)->Arg(100'000);
BENCHMARK(read_copy)->Arg(2'000)->Arg(20'000)->Arg(100'000);
BENCHMARK(merge_copy)->Arg(2'000)->Arg(100'000);

} // namespace

} // namespace velmo
