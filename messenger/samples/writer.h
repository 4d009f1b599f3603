#pragma once
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace velmo::samples {

/// Writes what people write to each other: much of it short, some of it long, a few words in every second
/// sentence and most of them hardly ever. The same seed gives the same texts.
class Writer {
public:
    explicit Writer(std::uint32_t seed) : m_random(seed) {}

    std::string message();
    std::string full_name();
    std::string_view emoji();

    std::mt19937& random() { return m_random; }
    /// True that many times in a hundred.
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
