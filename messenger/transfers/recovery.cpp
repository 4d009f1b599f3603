#include "messenger/transfers/recovery.h"

#include "messenger/engine/state.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/file_sending.h"
#include "messenger/transfers/folders.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"

namespace velmo {
namespace {

/// Interrupted downloads are resumed with only the missing blocks.
sqlite::Result<void> stop_receptions(MessengerState& state, sqlite::Connection& db) {
    for (const auto& file : TRY(db.all<std::string>("SELECT id FROM file WHERE state = 'transferring'")))
        if (const auto claim = state.transfers.claim(file)) // otherwise its transfer is still going on
            TRY(db.run("UPDATE file SET state = 'failed' WHERE id = ?", file));
    return {};
}

awaitable<void> go_on_saving(std::shared_ptr<MessengerState> state) {
    {
        const auto turn = co_await state->transfers.saving.lock();
        co_await folders::finish_move(state);
    }
    saving::go_on(*state);
    content::tidy(*state);
}

} // namespace

void go_on_with_files(MessengerState& state) {
    std::ignore = state.store->write([&](sqlite::Connection& db) { return stop_receptions(state, db); });
    sending::go_on_reading(state);
    state.spawn(go_on_saving(state.shared_from_this()));
}

} // namespace velmo
