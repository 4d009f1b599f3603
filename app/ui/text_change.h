#pragma once
#include <QTextDocument>

#include <algorithm>
#include <optional>
#include <utility>

namespace velmo {

/// Tracks which part of a text has changed since it was last checked. Long texts are too large to check
/// completely at each key press.
class TextChange {
public:
    /// Takes the arguments of QTextDocument::contentsChange.
    void add(int place, int removed, int added) {
        m_start = std::min(m_start.value_or(place), place);
        if (m_end > place)
            m_end = std::max(m_end, place + removed) + added - removed;
        m_end = std::max(m_end, place + added);
    }
    /// Returns the first changed character and the one after the last, as positions in the current text, and
    /// starts over.
    std::optional<std::pair<int, int>> pop(const QTextDocument& document) {
        const auto start = std::exchange(m_start, std::nullopt);
        const int end = std::exchange(m_end, 0);
        if (!start)
            return std::nullopt;
        // Qt may count the end of the text as a character.
        return std::pair(*start, std::min(end, document.characterCount() - 1));
    }

private:
    std::optional<int> m_start;
    int m_end = 0;
};

} // namespace velmo
