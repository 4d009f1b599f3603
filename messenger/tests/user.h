#pragma once
#include "core/secret.h"
#include "messenger/chats.h"
#include "messenger/desktop.h"
#include "messenger/engine/state.h"
#include "messenger/messenger.h"
#include "platform/tests/temporary_folder.h"
#include "store/rows.h"
#include "store/store.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <thread>

namespace velmo {

/// A person in a test, with an account in its own folder. Not connected until it starts.
///
///     User ada(server->url());
///     ada->start();
///     ada.expect<events::LinkState>([](auto& event) { return event.state == LinkState::Online; });
class User {
public:
    explicit User(std::string server = "ws://127.0.0.1:9/ws") : m_server(std::move(server)) { open(); }

    /// Like restarting the program.
    void open() {
        m_events.reset();
        m_messenger.reset();
        m_messenger = Messenger::open(open_store(), m_server, Messenger::Profile::Main, desktop).value();
        m_events = m_messenger->subscribe();
        m_account = m_messenger->account();
    }
    void close() {
        m_events.reset();
        m_messenger.reset();
    }

    std::shared_ptr<Desktop> desktop; ///< used from the next open() on

    std::unique_ptr<Store> open_store() const {
        return Store::open(m_folder.path() / "velmo.db", m_key).value();
    }

    /// What another process needs to open the same account while it is closed here.
    const std::filesystem::path& folder() const { return m_folder.path(); }
    const Secret<32>& key() const { return m_key; }

    Messenger* operator->() const { return m_messenger.get(); }
    Messenger& messenger() const { return *m_messenger; }
    operator Messenger&() const { return *m_messenger; }   // NOLINT: for operations:: and views::
    const AccountId& account() const { return m_account; } ///< available even while it is closed

    /// Waits for the next event of this type that fits, skipping all others.
    template <class T> T expect(const std::function<bool(const T&)>& fits = [](const T&) { return true; }) {
        using namespace std::chrono_literals;
        const auto end = std::chrono::steady_clock::now() + 40s;
        while (std::chrono::steady_clock::now() < end) {
            auto event = m_events->next();
            if (!event)
                std::this_thread::sleep_for(1ms);
            else if (auto* found = std::get_if<T>(&*event); found && fits(*found))
                return std::move(*found);
        }
        ADD_FAILURE() << "an event didn't come within 40 seconds";
        throw std::runtime_error("no event");
    }

    /// The result of a query on the account's data.
    template <class T, class... Values>
    std::vector<T> find(std::string_view sql, const Values&... values) const {
        auto rows = messenger().state().store->read(
            [&](sqlite::Connection& db) { return db.all<T>(sql, values...); });
        EXPECT_TRUE(rows) << sql;
        return std::move(rows).value_or(std::vector<T>());
    }

private:
    TemporaryFolder m_folder;
    Secret<32> m_key = Secret<32>::random();
    std::string m_server;
    AccountId m_account;
    std::unique_ptr<Messenger> m_messenger;
    std::unique_ptr<Subscription> m_events;
};

/// Whether something becomes true within a minute. That is longer than any of velmo's regular intervals, even
/// on a busy machine.
inline bool eventually(const std::function<bool()>& condition) {
    using namespace std::chrono_literals;
    for (const auto end = std::chrono::steady_clock::now() + 60s; std::chrono::steady_clock::now() < end;) {
        if (condition())
            return true;
        std::this_thread::sleep_for(2ms);
    }
    return false;
}

/// Makes two people contacts, as if one had asked and the other had accepted.
inline void introduce(const User& one, const User& other) {
    for (auto [user, contact] : {std::pair(&one, &other), std::pair(&other, &one)}) {
        const auto& key = (*contact)->state().identity.x25519_public();
        const ContactRow row{.account = contact->account(),
                             .ik = {key.begin(), key.end()},
                             .name = {},
                             .state = ContactState::Active};
        ASSERT_TRUE((*user)->state().store->write([&](sqlite::Connection& db) { return row.insert(db); }));
        ASSERT_TRUE(operations::direct_chat(*user, contact->account()).wait());
    }
}

} // namespace velmo
