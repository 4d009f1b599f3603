#include "messenger/notes/copies.h"

#include "core/log.h"
#include "messenger/engine/state.h"
#include "messenger/notes/live_note.h"

#include <boost/asio/this_coro.hpp>

#include <random>

namespace velmo::notes {
namespace {

awaitable<void> pause(std::chrono::milliseconds length) {
    asio::steady_timer timer(co_await asio::this_coro::executor, length);
    co_await timer.async_wait(use_awaitable);
}

awaitable<void> take_copies(std::weak_ptr<MessengerState> weak, asio::any_io_executor workers,
                            std::string conversation) {
    const auto opened = co_await on(workers, [&] {
        const auto state = weak.lock();
        return state ? open(*state, conversation) : Result<std::shared_ptr<LiveNote>>(nullptr);
    });
    if (!opened || !*opened)
        co_return;
    const auto& note = *opened;
    const bool is_news = co_await on(workers, [&] { return note->take_copies(); });
    if (is_news) { // others may have the same news, and usually one of them tells the rest
        std::random_device dice;
        co_await pause(std::chrono::milliseconds(1000 + dice() % 3000));
    }
    note->leave();
}

} // namespace

sqlite::Result<void> keep_copy(sqlite::Connection& db, std::string_view conversation, std::string_view writer,
                               const Envelope& copy) {
    TRY(db.run("INSERT OR REPLACE INTO noteCopy(conv, writer, envelope) VALUES (?, ?, ?)", conversation,
               writer, bytes_of(copy.to_json())));
    return {};
}

sqlite::Result<std::vector<WaitingCopy>> waiting_copies(sqlite::Connection& db,
                                                        std::string_view conversation) {
    std::vector<WaitingCopy> copies;
    for (const auto& [id, content] : TRY((db.all<std::tuple<std::int64_t, Bytes>>(
             "SELECT id, envelope FROM noteCopy WHERE conv = ? ORDER BY id", conversation))))
        if (auto envelope = Envelope::from_json(content))
            copies.push_back({id, std::move(*envelope)});
    return copies;
}

sqlite::Result<void> forget_copies(sqlite::Connection& db, const std::vector<std::int64_t>& ids) {
    for (const auto id : ids)
        TRY(db.run("DELETE FROM noteCopy WHERE id = ?", id));
    return {};
}

void take_copies_soon(MessengerState& state, std::string conversation) {
    state.spawn(take_copies(state.weak_from_this(), state.workers, std::move(conversation)));
}

void go_on(MessengerState& state) {
    const auto conversations = state.store->read([](sqlite::Connection& db) {
        return db.all<std::string>(
            "SELECT conv FROM sharedNote WHERE unsent UNION SELECT conv FROM noteCopy");
    });
    if (!conversations)
        return log::warn("velmo_messenger::notes", "can't send notes: {}", conversations.error().text());
    for (const auto& conversation : *conversations)
        take_copies_soon(state, conversation);
}

} // namespace velmo::notes
