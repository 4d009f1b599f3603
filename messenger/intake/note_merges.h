#pragma once
#include "store/sqlite.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace velmo {

/// Joins copies of notes that somebody sent with what is stored here. That takes too long for a transaction:
/// whoever wants to write would wait. So a transaction of the intake that needs it fails and is undone, and
/// begins again once it is done.
class NoteMerges {
public:
    struct Texts {
        std::string copy;
        std::optional<std::string> origin; ///< what the copy was made of, if that is known
        std::string stored;
        std::string common; ///< see notes::StoredNote

        bool operator==(const Texts&) const = default;
    };
    struct Merged {
        std::string text;
        std::optional<std::u16string> before; ///< what the copy's writer had of our text, if that is known
    };

    /// An error until it is done.
    sqlite::Result<Merged> of(Texts texts);
    bool are_needed() const { return m_needed.has_value(); }
    void run();

private:
    std::optional<Texts> m_needed;
    std::vector<std::pair<Texts, Merged>> m_done;
};

} // namespace velmo
