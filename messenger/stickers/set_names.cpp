#include "core/text.h"
#include "messenger/stickers.h"

#include <algorithm>
#include <array>

/// Finds the names of sticker sets in what somebody has typed or pasted.
namespace velmo::views {
namespace {

bool is_set_name(std::string_view text) {
    return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, [](char letter) {
        return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
               (letter >= '0' && letter <= '9') || letter == '_';
    });
}

std::string_view without_punctuation(std::string_view text) {
    constexpr std::string_view around = "<>()[]\"'.,";
    const auto begin = text.find_first_not_of(around);
    return begin == text.npos ? "" : text.substr(begin, text.find_last_not_of(around) - begin + 1);
}

/// The text before the first of these letters, and the text after it.
std::pair<std::string_view, std::string_view> cut(std::string_view text, std::string_view letters) {
    const auto place = text.find_first_of(letters);
    return place == text.npos ? std::pair(text, std::string_view())
                              : std::pair(text.substr(0, place), text.substr(place + 1));
}

bool names_sets(std::string_view path) {
    const auto word = text::lower(path);
    return word == "addstickers" || word == "addemoji";
}

/// tg://addstickers?set=NAME
std::string_view name_in_own_link(std::string_view rest) {
    auto [path, query] = cut(rest, "?");
    while (path.ends_with('/'))
        path.remove_suffix(1);
    if (!names_sets(path))
        return {};
    for (auto items = cut(query, "#").first; !items.empty();) {
        const auto [item, others] = cut(items, "&");
        if (item.starts_with("set="))
            return item.substr(4);
        items = others;
    }
    return {};
}

/// https://t.me/addstickers/NAME
std::string_view name_in_web_link(std::string_view rest) {
    constexpr std::array<std::string_view, 4> hosts{"t.me", "www.t.me", "telegram.me", "telegram.dog"};
    auto [host, path] = cut(cut(rest, "?#").first, "/");
    if (const auto user = host.find('@'); user != host.npos)
        host.remove_prefix(user + 1);
    if (std::ranges::find(hosts, text::lower(cut(host, ":").first)) == hosts.end())
        return {};
    const auto [kind, name] = cut(path, "/");
    return names_sets(kind) ? cut(name, "/").first : std::string_view();
}

std::string_view name_in_link(std::string_view link) {
    const auto scheme = link.find("://");
    const auto rest = scheme == link.npos ? link : link.substr(scheme + 3);
    if (scheme != link.npos && text::lower(link.substr(0, scheme)) == "tg")
        if (const auto name = name_in_own_link(rest); is_set_name(name))
            return name;
    const auto name = name_in_web_link(rest);
    return is_set_name(name) ? name : std::string_view();
}

void add(std::vector<std::string>& names, std::string_view name) {
    const auto same = [&](const std::string& known) { return text::lower(known) == text::lower(name); };
    if (std::ranges::none_of(names, same))
        names.emplace_back(name);
}

std::size_t leading_space(std::string_view text) {
    const auto words = text::trim(text);
    return words.empty() ? text.size() : static_cast<std::size_t>(words.data() - text.data());
}

/// Splits the text at white space, commas and semicolons.
std::vector<std::string_view> pieces(std::string_view text) {
    std::vector<std::string_view> found;
    std::size_t begin = 0;
    const auto end_piece = [&](std::size_t end, std::size_t next) {
        if (end > begin)
            found.push_back(text.substr(begin, end - begin));
        begin = next;
    };
    for (std::size_t place = 0; place < text.size();) {
        const auto rest = text.substr(place);
        if (rest.front() == ',' || rest.front() == ';') {
            end_piece(place, place + 1);
            ++place;
        } else if (const auto blank = leading_space(rest); blank > 0) {
            end_piece(place, place + blank);
            place += blank;
        } else {
            ++place;
        }
    }
    end_piece(text.size(), text.size());
    return found;
}

} // namespace

std::vector<std::string> sticker_set_names(std::string_view text) {
    std::vector<std::string> linked, bare;
    for (const auto piece : pieces(text)) {
        const auto word = without_punctuation(piece);
        if (const auto name = name_in_link(word); !name.empty())
            add(linked, name);
        else if (is_set_name(word))
            add(bare, word);
    }
    return linked.empty() ? bare : linked;
}

} // namespace velmo::views
