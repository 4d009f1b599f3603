#include "selftest/check_list.h"

#include "core/text.h"
#include "selftest/private_words.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <exception>

namespace velmo::selftest {

void CheckList::add(std::string name, Outcome outcome, std::optional<double> took_ms, std::string detail) {
    // Services and devices may answer with several lines, but the report has one line for each check.
    detail = fmt::format("{}", fmt::join(text::lines(detail), " "));
    if (outcome == Outcome::Fail)
        detail = without_private_words(std::move(detail));
    m_all.push_back({std::move(name), outcome, took_ms, std::move(detail)});
}

void CheckList::add(std::string name, std::optional<double> took_ms, Finding finding) {
    if (finding)
        add(std::move(name), Outcome::Ok, took_ms, std::move(*finding));
    else
        add(std::move(name), Outcome::Fail, took_ms, std::move(finding).error());
}

void CheckList::time(std::string name, const std::function<Finding()>& check) {
    const Stopwatch watch;
    Finding finding;
    try {
        finding = check();
    } catch (const std::exception&) {
        finding = std::unexpected("it broke");
    }
    add(std::move(name), watch.ms(), std::move(finding));
}

std::size_t CheckList::count(Outcome outcome) const {
    return static_cast<std::size_t>(std::ranges::count(m_all, outcome, &CheckResult::outcome));
}

} // namespace velmo::selftest
