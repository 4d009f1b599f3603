#include "core/clusters.h"

#include "core/utf8.h"
#include "core/verify.h"

#include <unicode/ubrk.h>
#include <unicode/utext.h>

#include <algorithm>
#include <cstdint>

namespace velmo::text {

namespace {

/// In bytes. The largest family emoji takes 41.
constexpr std::size_t longest_cluster = 64;

/// ICU's iterator over the clusters of a text. Creating one costs far more than using it, so each thread
/// keeps its own.
class Breaks {
public:
    /// The iterator of the current thread, at the start of the text; valid until the thread's next call.
    static UBreakIterator* over(std::string_view text) {
        static thread_local Breaks breaks;
        text = text.substr(0, INT32_MAX); // ICU counts in 32 bits
        UErrorCode status = U_ZERO_ERROR;
        utext_openUTF8(&breaks.m_text, text.data(), static_cast<std::int64_t>(text.size()), &status);
        ubrk_setUText(breaks.m_iterator, &breaks.m_text, &status);
        VERIFY(U_SUCCESS(status));
        return breaks.m_iterator;
    }

    Breaks(const Breaks&) = delete;
    Breaks& operator=(const Breaks&) = delete;

private:
    Breaks() {
        UErrorCode status = U_ZERO_ERROR;
        m_iterator = ubrk_open(UBRK_CHARACTER, "", nullptr, 0, &status);
        VERIFY(U_SUCCESS(status));
    }
    ~Breaks() {
        ubrk_close(m_iterator);
        utext_close(&m_text);
    }

    UBreakIterator* m_iterator = nullptr;
    UText m_text = UTEXT_INITIALIZER;
};

/// How many clusters a cluster of this size counts as.
std::size_t worth_of(std::int32_t size) { return 1 + (static_cast<std::size_t>(size) - 1) / longest_cluster; }

} // namespace

std::size_t end_of_clusters(std::string_view text, std::size_t count) {
    if (text.size() <= count)
        return text.size();

    // There is a boundary between any two ASCII characters, except inside a CR LF.
    std::size_t end = 0;
    while (count > 0 && end < text.size() && utf8::is_ascii(text[end])) {
        const char next = end + 1 < text.size() ? text[end + 1] : '\0';
        if (!utf8::is_ascii(next))
            break;
        end += text[end] == '\r' && next == '\n' ? 2 : 1;
        --count;
    }
    if (count == 0 || end == text.size())
        return end;

    auto* breaks = Breaks::over(text.substr(end));
    std::int32_t last = 0;
    while (count > 0) {
        const auto next = ubrk_next(breaks);
        if (next == UBRK_DONE)
            break;
        const auto worth = worth_of(next - last);
        if (worth > count)
            break;
        count -= worth;
        last = next;
    }
    return end + static_cast<std::size_t>(last);
}

std::size_t start_of_last_clusters(std::string_view text, std::size_t count) {
    if (text.size() <= count)
        return 0;
    auto* breaks = Breaks::over(text);
    auto start = ubrk_last(breaks);
    while (start > 0) {
        const auto before = ubrk_previous(breaks);
        const auto worth = worth_of(start - before);
        if (worth > count)
            break;
        count -= worth;
        start = before;
    }
    return static_cast<std::size_t>(start);
}

std::size_t boundary_from(std::string_view text, std::size_t offset) {
    if (offset == 0 || offset >= std::min<std::size_t>(text.size(), INT32_MAX))
        return std::min(offset, text.size());
    auto* breaks = Breaks::over(text);
    if (ubrk_isBoundary(breaks, static_cast<std::int32_t>(offset)))
        return offset;
    return static_cast<std::size_t>(ubrk_current(breaks)); // isBoundary has moved there
}

} // namespace velmo::text
