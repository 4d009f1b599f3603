#include "core/verify.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

namespace velmo {

namespace {

/// Preallocated, for when no more memory can be had. The last byte always stays 0.
std::array<char, 1024> the_last_words{};

} // namespace

void set_last_words(std::string_view words) {
    const auto end =
        std::ranges::copy(words.substr(0, the_last_words.size() - 1), the_last_words.begin()).out;
    *end = 0;
}

const char* last_words() { return the_last_words.data(); }

void verification_failed(const char* condition, const char* file, int line) {
    std::array<char, 512> words{};
    std::snprintf(words.data(), words.size(), "%s:%d: verification failed: %s", file, line, condition);
    set_last_words(words.data());
    std::fprintf(stderr, "%s\n", words.data());
    std::abort();
}

} // namespace velmo
