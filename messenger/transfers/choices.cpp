#include "messenger/engine/operate.h"
#include "messenger/engine/settings.h"
#include "messenger/files.h"
#include "messenger/views/read.h"

/// What the user chose about saving received files.
namespace velmo {
namespace {

constexpr std::string_view saving = "save_out";

Result<> set_saving(MessengerState& state, bool on) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, saving, bytes_of(on ? "1" : "0")));
        return {};
    });
}

} // namespace

bool views::saves_files(const Messenger& messenger) {
    return read(messenger, "a setting",
                [](MessengerState&, sqlite::Connection& db) -> Result<bool> {
                    return settings::text(db, saving) != "0";
                })
        .value_or(true);
}

Operation<> operations::set_saves_files(Messenger& messenger, bool on) {
    return in_turn(messenger.state(), set_saving, on);
}

} // namespace velmo
