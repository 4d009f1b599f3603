#include "messenger/transfers/searches.h"

#include <array>
#include <utility>

namespace velmo {
namespace {

using std::chrono::seconds;

constexpr std::chrono::minutes between_questions{10};
constexpr std::array pauses{seconds(3),   seconds(10),  seconds(30),  seconds(60),
                            seconds(120), seconds(300), seconds(300), seconds(300)};

} // namespace

const Searches::Search* Searches::find(const std::string& file) const {
    const auto found = m_searches.find(file);
    return found == m_searches.end() ? nullptr : &found->second;
}

bool Searches::may_try(const std::string& file, const AccountId& holder) const {
    std::lock_guard lock(m_lock);
    const auto* search = find(file);
    return !search || !search->tried.contains(holder);
}

void Searches::mark_tried(const std::string& file, const AccountId& holder) {
    std::lock_guard lock(m_lock);
    m_searches[file].tried.insert(holder);
}

bool Searches::may_ask(const std::string& file, const AccountId& member) const {
    std::lock_guard lock(m_lock);
    const auto* search = find(file);
    if (!search || search->tried.contains(member))
        return !search;
    const auto asked = search->asked.find(member);
    return asked == search->asked.end() || Clock::now() - asked->second >= between_questions;
}

void Searches::mark_asked(const std::string& file, const AccountId& member) {
    std::lock_guard lock(m_lock);
    m_searches[file].asked[member] = Clock::now();
}

bool Searches::awaits_offer(const std::string& file) const {
    std::lock_guard lock(m_lock);
    const auto* search = find(file);
    return search && !search->asked.empty();
}

bool Searches::accept(const std::string& file, const AccountId& holder) {
    std::lock_guard lock(m_lock);
    const auto found = m_searches.find(file);
    if (found == m_searches.end() || found->second.asked.empty())
        return false;
    found->second.asked.clear();
    found->second.offer = holder;
    return true;
}

std::optional<AccountId> Searches::take_offer(const std::string& file) {
    std::lock_guard lock(m_lock);
    const auto found = m_searches.find(file);
    return found == m_searches.end() ? std::nullopt : std::exchange(found->second.offer, std::nullopt);
}

std::size_t Searches::begin_attempt(const std::string& file) {
    std::lock_guard lock(m_lock);
    return ++m_searches[file].attempts;
}

bool Searches::was_last(const std::string& file, std::size_t attempt) const {
    std::lock_guard lock(m_lock);
    const auto* search = find(file);
    return search && search->attempts == attempt;
}

std::optional<seconds> Searches::pause_after_failure(const std::string& file, bool brought_blocks) {
    std::lock_guard lock(m_lock);
    auto& failures = m_searches[file].failures;
    failures = brought_blocks ? 1 : failures + 1;
    return failures <= pauses.size() ? std::optional(pauses[failures - 1]) : std::nullopt;
}

void Searches::insist(const std::string& file) {
    std::lock_guard lock(m_lock);
    m_searches.insert_or_assign(file, Search()).first->second.insisted = true;
}

bool Searches::take_insistence(const std::string& file) {
    std::lock_guard lock(m_lock);
    const auto found = m_searches.find(file);
    return found != m_searches.end() && std::exchange(found->second.insisted, false);
}

void Searches::begin_anew(const std::string& file) {
    std::lock_guard lock(m_lock);
    const auto found = m_searches.find(file);
    if (found == m_searches.end())
        return;
    found->second.tried.clear();
    found->second.asked.clear();
}

void Searches::forget(const std::string& file) {
    std::lock_guard lock(m_lock);
    m_searches.erase(file);
}

void Searches::came_online(const AccountId& account) {
    std::lock_guard lock(m_lock);
    for (auto& [file, search] : m_searches) {
        search.tried.erase(account);
        search.asked.erase(account);
    }
}

} // namespace velmo
