#pragma once
#include "core/json.h"
#include "messenger/notes/merge.h"

#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

/// The texts that have to be merged when somebody opens a note or reconnects to it.
namespace velmo::notes {

/// Two positions in the text, the smaller one first.
using Selection = std::pair<std::int64_t, std::int64_t>;

/// A PC on which the note is open, according to the server.
struct Visitor {
    std::string key; ///< the server's name for it
    std::string account;
    std::optional<Selection> selection; ///< positions in the server's text
};
/// More people than a group can have. The server could name any number.
inline constexpr std::size_t most_visitors = 100;
std::vector<Visitor> visitors(const json::Array* people);
std::optional<Selection> selection_of(const json::Value* value);

/// The longest text that the server accepts, in UTF-16 units. Longer texts from the server are rejected too.
inline constexpr std::size_t longest_on_server = 150'000;

/// The server's text, and who has it open.
struct Arrival {
    std::u16string text;
    std::uint64_t revision = 0; ///< 0: unchanged since somebody opened the note
    std::vector<Visitor> visitors{};
};
std::optional<Arrival> arrival(const json::Object& frame);

/// The server's text when this PC was last connected to the note. The server forgets a note when everybody
/// has left.
struct Visit {
    Version text;
    Version sent;                   ///< the same text with an edit that may have arrived
    std::set<std::string> people{}; ///< by the server's names
};

/// What others know once they have the server's text. For a long text, this takes a moment to work out.
struct Lesson {
    Visit visit;
    std::u16string server_text;
    bool others_are_there = false;
    Version known;
    bool is_over = false;                 ///< this PC isn't connected to the note any more
    std::optional<std::u16string> sent{}; ///< the server's text with an edit that was on its way
    std::optional<std::u16string> left{}; ///< the text when the note was closed

    void work_out();
};

/// The text that the server gets from this PC if it has none.
struct Offer {
    std::u16string text;
    bool is_whole = false; ///< not only the beginning of a long text
    Version known;         ///< what others knew at that time
};

/// This PC's side of a merge.
struct Versions {
    std::u16string mine;
    Version known;                ///< to others
    std::optional<Visit> visit{}; ///< nothing if the server has forgotten that text since
    std::optional<Offer> taken{}; ///< the text that was offered, if the server had none
};

struct Merged {
    std::u16string text;
    TextOp change;  ///< to be applied to the user's text
    TextOp missing; ///< to be applied to the server's text
    Version there;  ///< the server's text, with what is deleted from it
    /// The server's text lacks words that others used to have. The people who are there may have deleted
    /// them, or may never have had them.
    bool in_doubt = false;
};
Merged merge(const Versions& versions, const Arrival& arrival);

/// An edit by somebody else that crossed one of the user's on its way.
struct Meeting {
    std::u16string before; ///< the server's text before both edits
    TextOp theirs, mine;
    std::uint64_t revision = 0;
    bool may_be_same = false; ///< others may be writing the same words, because they received the same copy
    bool goes_on = false; ///< the user goes on where they wrote last, and what others write comes behind it
};
/// Returns nothing if both edits can simply be applied: no word would be repeated, and no two words would be
/// joined because somebody deletes what is between them.
std::optional<Merged> merge(const Meeting& meeting);

} // namespace velmo::notes
