#include "messenger/engine/typing.h"

#include "messenger/engine/state.h"

#include <algorithm>

namespace velmo {

void TypingTable::start(const std::string& conversation, const AccountId& account, Time time) {
    std::lock_guard lock(m_lock);
    auto same = [&](const Entry& entry) {
        return entry.conversation == conversation && entry.account == account;
    };
    if (auto known = std::ranges::find_if(m_entries, same); known != m_entries.end())
        known->last = time;
    else
        m_entries.push_back({.conversation = conversation, .account = account, .last = time});
}

bool TypingTable::remove(std::string_view conversation, std::string_view account) {
    std::lock_guard lock(m_lock);
    return std::erase_if(m_entries, [&](const Entry& entry) {
               return entry.conversation == conversation && entry.account == account;
           }) > 0;
}

bool TypingTable::expire(const Entry& notice) {
    std::lock_guard lock(m_lock);
    return std::erase_if(m_entries, [&](const Entry& entry) {
               return entry.conversation == notice.conversation && entry.account == notice.account &&
                      entry.last == notice.last;
           }) > 0;
}

std::vector<TypingTable::Entry> TypingTable::remove_all() {
    std::lock_guard lock(m_lock);
    return std::exchange(m_entries, {});
}

std::vector<AccountId> TypingTable::typing_in(std::string_view conversation) const {
    std::lock_guard lock(m_lock);
    std::vector<AccountId> accounts;
    for (const auto& entry : m_entries)
        if (entry.conversation == conversation)
            accounts.push_back(entry.account);
    return accounts;
}

namespace typing {
namespace {

constexpr auto notice_lasts = std::chrono::seconds(5);

awaitable<void> expire_later(std::shared_ptr<MessengerState> state, TypingTable::Entry notice) {
    asio::steady_timer timer(state->executor, notice.last + notice_lasts);
    co_await timer.async_wait(use_awaitable);
    if (state->typing.expire(notice))
        state->emit(events::TypingStopped{notice.conversation, notice.account});
}

} // namespace

void start(MessengerState& state, const std::string& conversation, const AccountId& account) {
    const TypingTable::Entry notice{conversation, account, std::chrono::steady_clock::now()};
    state.typing.start(conversation, account, notice.last);
    state.emit(events::Typing{conversation, account});
    state.spawn(expire_later(state.shared_from_this(), notice));
}

void clear(MessengerState& state, const std::string& conversation, const AccountId& account) {
    if (state.typing.remove(conversation, account))
        state.emit(events::TypingStopped{conversation, account});
}

} // namespace typing
} // namespace velmo
