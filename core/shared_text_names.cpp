#include "core/base64url.h"
#include "core/protobuf.h"
#include "core/shared_text.h"

#include <map>

/// The names of letters as they travel beside a text, in base64url: those that were ever there, those that
/// are there, and the runs with their places. Numbers take one byte for each seven bits.
namespace velmo {
namespace {

/// So many ranges or runs take longer to merge than anybody wants to wait. The longest notes have a third.
constexpr std::size_t most_parts = 10'000;
/// Beside the longest text, so many bytes of names still fit into a frame.
constexpr std::size_t longest_names = 400'000;

/// Counts rise and fall in small steps.
constexpr std::uint64_t folded(std::int64_t step) {
    return (static_cast<std::uint64_t>(step) << 1) ^ static_cast<std::uint64_t>(step >> 63);
}
constexpr std::int64_t unfolded(std::uint64_t step) {
    return static_cast<std::int64_t>(step >> 1) ^ -static_cast<std::int64_t>(step & 1);
}

/// Writers are numbered as they appear, and counts are distances from the last one.
class Writing {
public:
    void number(std::uint64_t value) { protobuf::put_number(m_bytes, value); }
    void name(LetterName name) {
        const auto [writer, is_new] = m_writers.try_emplace(name.writer, Writer{.number = m_writers.size()});
        number(writer->second.number);
        if (is_new)
            number(name.writer);
        number(folded(std::int64_t(name.count) - writer->second.last));
        writer->second.last = name.count;
    }
    void names(const LetterNames& names) {
        number(names.ranges().size());
        for (const auto& letters : names.ranges()) {
            name(letters.first);
            number(letters.size());
        }
    }
    std::string text() const { return b64url(bytes_of(m_bytes)); }

private:
    struct Writer {
        std::size_t number;
        std::int64_t last = 0;
    };
    std::map<std::uint64_t, Writer> m_writers;
    std::string m_bytes;
};

/// After an error, only returns zeros.
class Reading {
public:
    explicit Reading(ByteView bytes) : m_in(bytes) {}
    bool is_done() const { return m_in.is_done() && !m_failed; }

    std::uint64_t number() {
        const auto number = m_failed ? std::nullopt : m_in.number();
        m_failed |= !number;
        return number.value_or(0);
    }
    /// How many ranges or runs follow.
    std::size_t length() {
        const auto length = number();
        m_failed |= length > most_parts;
        return m_failed ? 0 : length;
    }
    LetterName name() {
        const auto index = number();
        if (index == m_writers.size())
            m_writers.push_back({number(), 0});
        m_failed |= index >= m_writers.size();
        if (m_failed)
            return {};
        auto& [writer, last] = m_writers[index];
        last = count(last, unfolded(number()));
        return {writer, last};
    }
    LetterNames names() {
        std::vector<LetterRange> ranges;
        for (auto left = length(); left > 0; --left) {
            const auto first = name();
            ranges.push_back({first, count(first.count, static_cast<std::int64_t>(number()))});
            m_failed |= ranges.back().size() == 0 || first.writer == 0;
        }
        return LetterNames(std::move(ranges));
    }

private:
    std::uint32_t count(std::uint32_t from, std::int64_t step) {
        m_failed |= step < -std::int64_t(from) || step > std::int64_t(UINT32_MAX) - from;
        return m_failed ? 0 : static_cast<std::uint32_t>(from + step);
    }

    protobuf::Reader m_in;
    std::vector<LetterName> m_writers; ///< with their last counts
    bool m_failed = false;
};

} // namespace

std::string SharedText::names() const {
    Writing out;
    out.names(m_seen);
    out.names(m_letters);
    out.number(m_order.runs().size());
    for (const auto& [first, place] : m_order.runs()) {
        out.name(first);
        out.name(place.beside);
        out.number(place.before * 4U + static_cast<std::uint8_t>(place.begins));
    }
    return out.text();
}

std::optional<SharedText> SharedText::read(std::u16string_view units, std::string_view names,
                                           const LetterOrder& known) {
    const auto bytes = names.size() > longest_names ? std::nullopt : b64url_decode(names);
    if (!bytes)
        return std::nullopt;
    Reading in(*bytes);
    SharedText text;
    text.m_seen = in.names();
    text.m_letters = in.names();
    std::vector<LetterRun> runs;
    for (auto left = in.length(); left > 0; --left) {
        const auto first = in.name(), beside = in.name();
        const auto kind = in.number();
        if (first.writer == 0)
            return std::nullopt;
        runs.push_back({first, {beside, (kind & 4) != 0, static_cast<LetterPlace::Begins>(kind % 4)}});
    }
    if (!in.is_done() || text.m_letters.size() != units.size())
        return std::nullopt;
    text.m_units = units;
    text.m_seen = text.m_seen.with(text.m_letters);
    text.m_order = LetterOrder(std::move(runs));
    text.m_parts = known.with(text.m_order).sorted(text.m_letters);
    if (LetterNames(text.m_parts) != text.m_letters) // Some have no place.
        return std::nullopt;
    return text;
}

bool SharedText::is_too_scattered() const {
    constexpr std::size_t longest_part = 30; // no need to write them if there are few
    const auto parts = std::max({m_parts.size(), m_seen.ranges().size(), m_order.runs().size()});
    return parts > most_parts || (parts * longest_part > longest_names && names().size() > longest_names);
}

} // namespace velmo
