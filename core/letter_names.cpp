#include "core/letter_names.h"

#include <algorithm>

namespace velmo {
namespace {

/// What a range is sorted by: the name behind its last letter.
LetterName end_of(const LetterRange& letters) { return {letters.first.writer, letters.end}; }

} // namespace

std::uint64_t common_writer(std::initializer_list<std::uint64_t> reason) {
    std::uint64_t writer = 1;
    for (const auto part : reason) {
        writer = (writer ^ part) * 0x9E3779B97F4A7C15;
        writer ^= writer >> 32;
    }
    return writer & ~LetterName::made_up;
}

LetterNames::LetterNames(std::vector<LetterRange> ranges) {
    std::ranges::sort(ranges, {}, &LetterRange::first);
    m_ranges.reserve(ranges.size());
    for (const auto& letters : ranges)
        append(letters);
}

/// Adds letters behind all others, or that overlap with the last ones.
void LetterNames::append(const LetterRange& letters) {
    if (!m_ranges.empty() && letters.first <= end_of(m_ranges.back()))
        m_ranges.back().end = std::max(m_ranges.back().end, letters.end);
    else
        m_ranges.push_back(letters);
}

void LetterNames::add(const LetterRange& letters) { *this = with(LetterNames({letters})); }

LetterNames LetterNames::with(const LetterNames& others) const {
    LetterNames all;
    all.m_ranges.reserve(m_ranges.size() + others.m_ranges.size());
    auto mine = m_ranges.begin(), theirs = others.m_ranges.begin();
    while (mine != m_ranges.end() || theirs != others.m_ranges.end()) {
        const bool is_mine =
            theirs == others.m_ranges.end() || (mine != m_ranges.end() && mine->first < theirs->first);
        all.append(is_mine ? *mine++ : *theirs++);
    }
    return all;
}

LetterNames LetterNames::without(const LetterNames& others) const {
    LetterNames rest;
    auto other = others.m_ranges.begin();
    for (auto letters : m_ranges) {
        while (other != others.m_ranges.end() && end_of(*other) <= letters.first)
            ++other;
        for (auto next = other; next != others.m_ranges.end() && next->first < end_of(letters); ++next) {
            if (letters.first < next->first)
                rest.m_ranges.push_back({letters.first, next->first.count});
            letters.first.count = std::min(next->end, letters.end);
        }
        if (letters.size() > 0)
            rest.m_ranges.push_back(letters);
    }
    return rest;
}

bool LetterNames::contains(LetterName name) const {
    const auto range = find(name);
    return range != m_ranges.end() && range->first <= name;
}

bool LetterNames::contains_anywhere(LetterName name) const {
    const auto first = name.writer & ~LetterName::place_bits, last = name.writer | LetterName::place_bits;
    for (auto range = find({first, 0}); range != m_ranges.end() && range->first.writer <= last; ++range)
        if (range->first.count <= name.count && name.count < range->end)
            return true;
    return false;
}

std::uint64_t LetterNames::size() const {
    std::uint64_t size = 0;
    for (const auto& letters : m_ranges)
        size += letters.size();
    return size;
}

std::vector<LetterRange>::const_iterator LetterNames::find(LetterName name) const {
    return std::ranges::upper_bound(m_ranges, name, {}, end_of);
}

} // namespace velmo
