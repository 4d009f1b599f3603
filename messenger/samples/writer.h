#pragma once
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace velmo::samples {

/// Generates texts like those that people send each other: many short ones, some long ones, with a few very
/// common words and many rare ones. The same seed gives the same texts.
class Writer {
public:
    explicit Writer(std::uint32_t seed) : m_random(seed) {}

    std::string message();
    std::string full_name();
    std::string_view emoji();

    std::mt19937& random() { return m_random; }
    /// True in that many percent of the calls.
    bool now_and_then(int percent) { return below(100) < percent; }
    int below(int end) { return std::uniform_int_distribution(0, end - 1)(m_random); }

private:
    std::string_view pick(const std::vector<std::string_view>& words);
    std::string sentence();
    /// Replaces each {kind of word} in a pattern.
    std::string fill_in(std::string_view pattern);
    std::string word(std::string_view kind);
    std::string rare_name();

    std::mt19937 m_random;
};

} // namespace velmo::samples
