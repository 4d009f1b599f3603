/*
 * Holds the helpers that steps share: they parse arguments, turn paths into URLs, and write
 * results and errors. Parsers return an empty optional for bad input, so each step can choose its
 * own message.
 */
#include "app/script/step.h"

#include "core/print.h"
#include "core/text.h"

#include <charconv>
#include <cmath>
#include <cstdio>

namespace velmo {
namespace {

/// Reads a number. Fails if anything follows it.
template <class Number> std::optional<Number> read_all(std::string_view text) {
    // from_chars() doesn't accept a leading plus, so it is removed: "+5" reads as 5. "+-5" keeps
    // its plus and therefore fails, instead of passing as -5.
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    Number number;
    const auto* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    // `number` is read only after success, as from_chars() leaves it unset on an error. "12px"
    // fails because reading stops before the end.
    return error == std::errc() && stop == end ? std::optional(number) : std::nullopt;
}

} // namespace

std::optional<std::uint64_t> read_count(std::string_view text) { return read_all<std::uint64_t>(text); }

std::optional<std::int64_t> read_integer(std::string_view text) { return read_all<std::int64_t>(text); }

std::optional<double> read_number(std::string_view text) {
    const auto number = read_all<float>(text);
    // from_chars() also understands "inf" and "nan", which are refused here.
    return number && std::isfinite(*number) ? std::optional<double>(*number) : std::nullopt;
}

// Only the first separator counts: "a,b,c" gives "a" and "b,c".
std::optional<std::pair<std::string, std::string>> split(std::string_view text, char separator) {
    const auto place = text.find(separator);
    if (place == text.npos)
        return {};
    return std::pair(std::string(text.substr(0, place)), std::string(text.substr(place + 1)));
}

std::filesystem::path full_path(const std::string& path) {
    std::error_code empty;
    return std::filesystem::absolute(path, empty);
}

// A path can't contain a comma itself.
QList<QUrl> files_of(const std::string& paths) {
    QList<QUrl> files;
    for (const QString& path : QString::fromStdString(paths).split(','))
        files += QUrl::fromLocalFile(QString::fromStdString(full_path(path.toStdString()).native()));
    return files;
}

// An empty `typed` matches any name.
bool begins_with(std::string_view name, std::string_view typed) {
    return text::lower(name).starts_with(text::lower(typed));
}

void report_failure(Actor& actor, std::string step, Operation<> operation) {
    when_done(std::move(operation), &actor, [step = std::move(step)](const Result<>& done) {
        if (!done)
            print(stderr, "{}: {}\n", step, done.error().message());
    });
}

void print_line(std::string line) {
    line += '\n';
    // Without the flush, output to a pipe would wait in the buffer.
    std::fwrite(line.data(), 1, line.size(), stdout);
    std::fflush(stdout);
}

} // namespace velmo
