#pragma once
#include "core/json.h"
#include "core/text_op.h"

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

/// Texts of a note that meet after they were apart. A word that stands in only one of them is either new or
/// was deleted in the other: that depends on who had it before.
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

/// What somebody surely had when they were last there.
struct LastSeen {
    std::string key;
    std::u16string text;
};

/// This PC's side of a merge.
struct Versions {
    std::u16string mine;
    std::u16string common; ///< the last text that others had as well
    /// Texts with words of the user that may have reached others: nobody says whether they did.
    std::vector<std::u16string> told{};
    /// What the server was offered when it was asked for the note.
    std::u16string seed{};
    /// Others who were sent the stored text. A new member may be the first to open the note, and has nothing.
    std::vector<std::string> readers{};
    std::uint64_t revision = 0;                               ///< the last one of the server
    std::map<std::string, LastSeen, std::less<>> last_seen{}; ///< by account
};

struct Merged {
    std::u16string text;
    TextOp change;  ///< to be applied to the user's text
    TextOp missing; ///< to be applied to the server's text
};
Merged merge(const Versions& versions, const Arrival& arrival);

/// The text as somebody left it, and what they had before: what is missing of that, they deleted.
struct Copy {
    std::string writer;
    std::u16string text;
    std::u16string before;
    bool sure = false; ///< else they may never have had the last words of it
};
struct MergedCopy {
    std::u16string text;
    std::u16string common;
};
MergedCopy merge(const Versions& versions, const Copy& copy);

} // namespace velmo::notes
