#include "messenger/engine/presence_watch.h"

#include "messenger/engine/state.h"

namespace velmo {

namespace {

/// Others can add anybody to their groups, so there is a limit. Contacts come first.
constexpr int most_watched = 10'000;

} // namespace

void refresh_watch(MessengerState& state) {
    std::lock_guard lock(state.choosing_watched);
    auto accounts = state.store->read([](sqlite::Connection& db) {
        return db.all<std::string>(
            "SELECT account FROM (SELECT account, 1 AS place FROM contact "
            "WHERE state IN ('active', 'pending') "
            "UNION ALL "
            "SELECT account, 2 FROM (SELECT m.account FROM member m JOIN conversation c ON c.id = m.conv "
            "WHERE c.\"left\" = 0 AND c.invite = 0 UNION SELECT account FROM groupNews) "
            "WHERE account NOT IN (SELECT account FROM contact WHERE state = 'blocked')) "
            "GROUP BY account ORDER BY min(place), account LIMIT ?",
            most_watched);
    });
    if (!accounts) // the server keeps reporting on the people it already knows about
        return;
    const auto gone = state.presence.watch(*accounts);
    state.net.watch(std::move(*accounts));
    for (const auto& account : gone)
        state.forget_presence(account);
}

} // namespace velmo
