#pragma once
#include "core/text_op.h"

#include <random>

namespace velmo {

/// Random texts and edits, always the same ones for the same seed.
class RandomEdits {
public:
    explicit RandomEdits(unsigned seed) : m_engine(seed) {}

    std::size_t below(std::size_t limit) {
        return std::uniform_int_distribution<std::size_t>(0, limit - 1)(m_engine);
    }

    /// Uses such a small alphabet that neighbours are often equal.
    std::u16string text() {
        std::u16string text;
        for (auto length = below(8); length > 0; --length)
            text += std::u16string_view(u"ab\xD83D\xDE00")[below(4)];
        return text;
    }

    /// Deletes as much as it inserts, so that texts don't grow with every edit.
    TextOp edit(std::size_t length) {
        TextOp op;
        while (length > 0 || below(2)) {
            auto count = std::min(length, below(8));
            switch (below(4)) {
            case 0:
                op.insert(text());
                continue;
            case 1:
                op.remove(count);
                break;
            default:
                op.retain(count);
                break;
            }
            length -= count;
        }
        return op;
    }

private:
    std::mt19937 m_engine;
};

} // namespace velmo
