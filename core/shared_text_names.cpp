#include "core/base64url.h"
#include "core/shared_text.h"

#include <algorithm>
#include <limits>
#include <map>

/// The names of letters as they travel beside a text, in base64url. Numbers take one byte for each seven
/// bits.
///
///     writers     how many, and eight bytes for each; below, they are numbered from 1
///     new names   how many ranges; for each of them writer, first count, length
///     letters     how many numbers; in turn how many of the new names are not in the text, and how many are
///     runs        how many; for each of them writer, first count, writer and count of the letter beside it
///
/// Writer 0 is the same as the one before, and the count is then the distance from there. The writer beside a
/// run is followed by a bit that says on which side it stands, and two that say what it begins.
namespace velmo {
namespace {

class Writing {
public:
    explicit Writing(const std::vector<std::uint64_t>& writers) {
        number(writers.size());
        for (const auto writer : writers) {
            for (int shift = 0; shift < 64; shift += 8)
                m_bytes.push_back(static_cast<std::uint8_t>(writer >> shift));
            m_numbers.emplace(writer, m_numbers.size() + 1);
        }
    }
    void number(std::uint64_t value) {
        for (; value >= 128; value >>= 7)
            m_bytes.push_back(static_cast<std::uint8_t>(value | 128));
        m_bytes.push_back(static_cast<std::uint8_t>(value));
    }
    void name(LetterName name, LetterName last) {
        const bool is_same = name.writer == last.writer;
        number(is_same ? 0 : m_numbers.at(name.writer));
        number(is_same ? name.count - last.count : name.count);
    }
    std::uint64_t number_of(std::uint64_t writer) const { return writer == 0 ? 0 : m_numbers.at(writer); }
    std::string text() const { return b64url(m_bytes); }

private:
    Bytes m_bytes;
    std::map<std::uint64_t, std::uint64_t> m_numbers;
};

/// After an error, only returns zeros.
class Reading {
public:
    explicit Reading(ByteView bytes) : m_rest(bytes) {
        m_writers.resize(length(8) + 1);
        for (std::size_t i = 1; i < m_writers.size(); ++i) {
            for (int shift = 0; shift < 64; shift += 8)
                m_writers[i] |= std::uint64_t(byte()) << shift;
            m_failed |= m_writers[i] == 0;
        }
    }
    bool is_done() const { return m_rest.empty() && !m_failed; }

    std::uint64_t number() {
        std::uint64_t value = 0;
        for (int shift = 0; shift < 63; shift += 7) {
            const auto next = byte();
            value |= std::uint64_t(next & 127) << shift;
            if (next < 128)
                return value;
        }
        m_failed = true;
        return 0;
    }
    /// The length of a list, each element of which takes at least so many bytes.
    std::size_t length(std::size_t size, std::size_t most = SharedText::most_parts) {
        const auto length = number();
        m_failed |= length > most || length * size > m_rest.size();
        return m_failed ? 0 : length;
    }
    std::uint64_t writer(std::uint64_t number) {
        m_failed |= number >= m_writers.size();
        return m_failed ? 0 : m_writers[number];
    }
    LetterName name(LetterName last) {
        const auto writer_number = number();
        if (writer_number > 0)
            return {writer(writer_number), count()};
        m_failed |= last.writer == 0;
        return {last.writer, count(last.count)};
    }
    /// A count, or the distance from another one.
    std::uint32_t count(std::uint32_t from = 0) {
        const auto distance = number();
        m_failed |= distance >= std::numeric_limits<std::uint32_t>::max() - from;
        return m_failed ? 0 : from + static_cast<std::uint32_t>(distance);
    }

private:
    std::uint8_t byte() {
        if (m_rest.empty()) {
            m_failed = true;
            return 0;
        }
        const auto first = m_rest.front();
        m_rest = m_rest.subspan(1);
        return first;
    }

    ByteView m_rest;
    std::vector<std::uint64_t> m_writers;
    bool m_failed = false;
};

} // namespace

std::optional<SharedText::NewNames> SharedText::read_names(std::string_view names) {
    const auto bytes = b64url_decode(names);
    if (!bytes)
        return std::nullopt;
    Reading in(*bytes);
    std::vector<LetterRange> seen;
    for (auto left = in.length(3); left > 0; --left) {
        const auto last = seen.empty() ? LetterName() : LetterName{seen.back().first.writer, seen.back().end};
        const auto first = in.name(last);
        seen.push_back({first, in.count(first.count)});
        if (seen.back().end <= first.count)
            return std::nullopt;
    }

    std::vector<LetterRange> letters;
    std::size_t range = 0;
    std::uint32_t taken = 0; // of this range
    bool are_there = false;
    for (auto left = in.length(1, 2 * most_parts + 1); left > 0; --left, are_there = !are_there)
        for (auto count = in.number(); count > 0;) {
            if (range == seen.size())
                return std::nullopt;
            const auto part =
                static_cast<std::uint32_t>(std::min<std::uint64_t>(count, seen[range].size() - taken));
            const auto from = seen[range].first.count + taken;
            if (are_there)
                letters.push_back({{seen[range].first.writer, from}, from + part});
            count -= part;
            taken += part;
            if (taken == seen[range].size()) {
                ++range;
                taken = 0;
            }
        }

    std::vector<LetterRun> runs;
    for (auto left = in.length(4); left > 0; --left) {
        const auto first = in.name(runs.empty() ? LetterName() : runs.back().first);
        const auto beside = in.number();
        const auto writer = beside / 8 == 0 ? 0 : in.writer(beside / 8);
        if (beside % 4 > 2)
            return std::nullopt;
        runs.push_back(
            {first, {{writer, in.count()}, (beside & 4) != 0, static_cast<LetterPlace::Begins>(beside % 4)}});
    }
    if (!in.is_done())
        return std::nullopt;
    return NewNames{LetterNames(std::move(seen)), LetterNames(std::move(letters)),
                    LetterOrder(std::move(runs))};
}

std::string SharedText::names_since(const SharedText& earlier) const {
    const auto seen = m_seen.without(earlier.m_seen);
    const auto unused = seen.without(m_letters);
    std::vector<LetterRun> runs;
    std::ranges::set_difference(m_order.runs(), earlier.m_order.runs(), std::back_inserter(runs), {},
                                &LetterRun::first, &LetterRun::first);

    std::vector<std::uint64_t> writers;
    for (const auto& letters : seen.ranges())
        writers.push_back(letters.first.writer);
    for (const auto& [first, place] : runs)
        for (const auto writer : {first.writer, place.beside.writer})
            if (writer != 0)
                writers.push_back(writer);
    std::ranges::sort(writers);
    const auto doubled = std::ranges::unique(writers);
    writers.erase(doubled.begin(), doubled.end());

    Writing out(writers);
    out.number(seen.ranges().size());
    LetterName last;
    for (const auto& letters : seen.ranges()) {
        out.name(letters.first, last);
        out.number(letters.size());
        last = {letters.first.writer, letters.end};
    }

    std::vector<std::uint64_t> counts{0};
    for (const auto& letters : seen.ranges()) {
        auto from = letters.first;
        const auto add = [&](std::uint32_t until, bool are_there) {
            if (until == from.count)
                return;
            if ((counts.size() % 2 == 0) != are_there)
                counts.push_back(0);
            counts.back() += until - from.count;
            from.count = until;
        };
        for (auto gap = unused.find(from);
             gap != unused.ranges().end() && gap->first < LetterName{from.writer, letters.end}; ++gap) {
            add(gap->first.count, true);
            add(gap->end, false);
        }
        add(letters.end, true);
    }
    out.number(counts.size());
    for (const auto count : counts)
        out.number(count);

    out.number(runs.size());
    last = {};
    for (const auto& [first, place] : runs) {
        out.name(first, last);
        out.number(out.number_of(place.beside.writer) * 8 + place.before * 4U +
                   static_cast<std::uint8_t>(place.begins));
        out.number(place.beside.count);
        last = first;
    }
    return out.text();
}

bool SharedText::apply(const TextOp& op, std::string_view names) {
    const auto news = read_names(names);
    return news && apply(op, *news);
}

std::optional<SharedText> SharedText::read(std::u16string_view units, std::string_view names) {
    TextOp op;
    op.insert(units);
    SharedText text;
    return text.apply(op, names) ? std::optional(std::move(text)) : std::nullopt;
}

} // namespace velmo
