#include "server/hooks.h"

#include "server/account_session.h"
#include "server/media/forwarder.h"

#include <boost/asio/post.hpp>
#include <boost/asio/use_future.hpp>

#include <future>

namespace velmo {

using namespace server;

template <class Job> auto ServerHooks::on_loop(Job job) {
    return boost::asio::post(m_services.executor, boost::asio::use_future(std::move(job))).get();
}

void ServerHooks::refuse(std::string_view type, std::int64_t count, std::string_view code) {
    on_loop([&] {
        m_services.faults.refusals.insert_or_assign(std::string(type),
                                                    Faults::Refusal{count, std::string(code)});
    });
}

void ServerHooks::delay_frames(std::chrono::milliseconds delay) {
    on_loop([&] { m_services.faults.delay = delay; });
}

std::size_t ServerHooks::open_rooms() {
    return on_loop([&] { return m_services.rooms.count(); });
}

void ServerHooks::ignore_acks(bool ignore) {
    on_loop([&] { m_services.faults.ignore_acks = ignore; });
}

namespace {

void end(Connection& connection, ServerHooks::Ending ending) {
    switch (ending) {
    case ServerHooks::Ending::Close:
        return connection.close();
    case ServerHooks::Ending::Cut:
        return connection.cut();
    case ServerHooks::Ending::Abandon:
        return connection.abandon();
    }
}

} // namespace

bool ServerHooks::drop(std::string_view name, Ending ending) {
    bool found = on_loop([&] {
        auto* session = m_services.accounts.find(AccountId(name));
        auto* connection = session ? &session->connection() : m_services.rooms.connection_of(name);
        if (connection)
            end(*connection, ending);
        return connection != nullptr;
    });
    on_loop([] {}); // The session ends in a step of its own, which this waits for.
    return found;
}

bool ServerHooks::deliver_again(std::string_view account) {
    return on_loop([&] {
        auto* session = m_services.accounts.find(AccountId(account));
        if (session)
            session->delivery().start();
        return session != nullptr;
    });
}

void ServerHooks::freeze() {
    std::unique_lock lock(m_mutex);
    m_frozen = true;
    boost::asio::post(m_services.executor, [this] {
        std::unique_lock still(m_mutex);
        m_stands_still = true;
        m_changed.notify_all();
        m_changed.wait(still, [this] { return !m_frozen; });
        m_stands_still = false;
    });
    // Somebody else may thaw the server before it has stopped.
    m_changed.wait(lock, [this] { return m_stands_still || !m_frozen; });
}

void ServerHooks::thaw() {
    std::lock_guard lock(m_mutex);
    m_frozen = false;
    m_changed.notify_all();
}

bool ServerHooks::is_frozen() {
    std::lock_guard lock(m_mutex);
    return m_frozen;
}

bool ServerHooks::set_limit(std::string_view name, std::int64_t value) {
    return on_loop([&] {
        auto* limit = limit_named(m_services.limits, name);
        if (!limit)
            return false;
        *limit = value;
        report_limits();
        return true;
    });
}

void ServerHooks::lose_call_packets(int percent) {
    if (m_forwarder)
        m_forwarder->lose_packets(percent);
}

bool ServerHooks::narrow_call_line(std::string_view peer, std::int64_t kbits) {
    return m_forwarder && m_forwarder->narrow_line(peer, kbits * 1000);
}

bool ServerHooks::break_call_signal(std::string_view peer) {
    return m_forwarder && m_forwarder->break_signal(peer);
}

bool ServerHooks::block_call_ways(std::string_view peer) {
    return m_forwarder && m_forwarder->block_ways(peer);
}

void ServerHooks::outdate_call_tokens() {
    if (m_forwarder)
        m_forwarder->outdate_tokens();
}

void ServerHooks::set_tier(std::string_view tier) {
    on_loop([&] {
        m_services.tier = tier;
        report_limits();
    });
}

void ServerHooks::report_limits() {
    for (const auto& [account, session] : m_services.accounts.all())
        session->report_limits();
}

std::vector<ServerHooks::Stored> ServerHooks::stored() {
    std::promise<std::vector<Stored>> promise;
    auto listed = promise.get_future();
    auto convert = [&](const sqlite::Result<std::vector<StoredMessage>>& messages) {
        std::vector<Stored> stored;
        if (messages)
            for (const auto& message : *messages)
                stored.emplace_back(std::to_string(message.number), message.from, message.to, message.ts);
        promise.set_value(std::move(stored));
    };
    on_loop([&] { m_services.stored_messages.list(convert); });
    return listed.get();
}

} // namespace velmo
