#pragma once
#include "core/letter_names.h"

#include <vector>

namespace velmo {

/// Where somebody wrote something: behind or in front of a letter that was there.
struct LetterPlace {
    LetterName beside; ///< the beginning of the text counts as a letter
    bool before = false;
    /// Of what several people wrote in one place, the rest of a word comes first, and new lines come last.
    enum class Begins : std::uint8_t { Nothing, Word, Line } begins = Begins::Word;
    auto operator<=>(const LetterPlace&) const = default;
};

/// Letters that somebody typed one after the other. The run ends where the writer's next one begins.
struct LetterRun {
    LetterName first;
    LetterPlace place;
    bool operator==(const LetterRun&) const = default;
};

/// Gives all letters that were ever written in a text one order, which is the same for everybody, whatever
/// they have heard of. This is the algorithm Fugue, with runs in place of single letters.
///
/// Each run stands beside a letter of an older run, so they form a tree, with the beginning of the text as
/// its root. Nobody writes between the letters of a run who didn't see both of them.
class LetterOrder {
public:
    LetterOrder() = default;
    /// Takes runs in any order. If somebody gives one several places, only the first of these counts.
    explicit LetterOrder(std::vector<LetterRun> runs);

    void add(const LetterRun& run);
    LetterOrder with(const LetterOrder& others) const;
    LetterOrder without(const LetterOrder& others) const;

    /// The letters as they are read, without those whose place is unknown.
    std::vector<LetterRange> sorted(const LetterNames& letters) const;
    /// Only those runs that say where these letters stand.
    LetterOrder of(const LetterNames& letters) const;

    bool begins_run(LetterName name) const;
    /// Whether a letter belongs to what was written behind another one.
    bool is_behind(LetterName name, LetterName other) const;
    const std::vector<LetterRun>& runs() const { return m_runs; }

private:
    using Run = std::vector<LetterRun>::const_iterator;
    Run run_of(LetterName name) const;

    std::vector<LetterRun> m_runs; ///< sorted by their first letters
};

} // namespace velmo
