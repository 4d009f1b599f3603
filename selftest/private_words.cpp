#include "selftest/private_words.h"

#include <array>
#include <cstdlib>
#include <pwd.h>
#include <regex>
#include <string_view>
#include <unistd.h>

namespace velmo::selftest {
namespace {

constexpr std::string_view hidden = "…";

bool belongs_to_a_word(char character) {
    return std::isalnum(static_cast<unsigned char>(character)) || character == '_' || character == '-' ||
           static_cast<unsigned char>(character) >= 0x80;
}

void hide(std::string& text, std::string_view name) {
    for (auto at = text.find(name); at != text.npos; at = text.find(name, at)) {
        const auto end = at + name.size();
        const bool is_part = (at > 0 && belongs_to_a_word(text[at - 1])) ||
                             (end < text.size() && belongs_to_a_word(text[end]));
        if (!is_part)
            text.replace(at, name.size(), hidden);
        at += is_part ? name.size() : hidden.size();
    }
}

std::vector<std::string> read_private_names() {
    std::vector<std::string> names;
    if (const char* home = std::getenv("HOME"))
        names.emplace_back(home);
    if (const auto* user = ::getpwuid(::getuid())) {
        const std::string full_name = user->pw_gecos ? user->pw_gecos : "";
        names.insert(names.end(), {user->pw_dir, user->pw_name, full_name.substr(0, full_name.find(','))});
    }
    std::array<char, 256> computer{};
    if (::gethostname(computer.data(), computer.size() - 1) == 0)
        names.emplace_back(computer.data());
    // A single letter, or the root folder, reveals nothing.
    std::erase_if(names, [](const std::string& name) { return name.size() < 2; });
    return names;
}

} // namespace

const std::vector<std::string>& private_names() {
    static const auto names = read_private_names();
    return names;
}

std::string without_private_words(std::string text, const std::vector<std::string>& names) {
    for (const auto& name : names)
        hide(text, name);
    static const std::regex places(
        R"((^|[\s'"`(\[<=,;:])(/[^\s'"`)\]>,;:]+|[\w+.-]+://[^\s'"`)\]>,]*[^\s'"`)\]>,:]))");
    static const std::regex addresses(
        R"(\b(\d{1,3}(\.\d{1,3}){3}|([0-9a-fA-F]{1,4}:{1,2}){2,7}[0-9a-fA-F]{0,4})\b)");
    text = std::regex_replace(text, places, "$1…");
    return std::regex_replace(text, addresses, "…");
}

} // namespace velmo::selftest
