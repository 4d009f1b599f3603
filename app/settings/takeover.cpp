/*
 * Copies the old settings that are present into the account's store within a single write, and
 * leaves the given `Prefs` as it is. The result tells the caller whether the old values are still
 * needed.
 */
#include "app/settings/takeover.h"

#include "core/bytes.h"
#include "core/log.h"
#include "core/try.h"

namespace velmo::prefs {
namespace {

// Any word without a case of its own, even a misspelt one, becomes "immediately", the strictest
// choice.
std::string_view lock_timing_of(std::string_view word) {
    if (word == "one-minute")
        return "oneMinute";
    return word == "restart" ? "onRestart" : "immediately";
}

} // namespace

bool move_into_account(const Prefs& prefs, Store& store) {
    // With nothing to move, this succeeds without touching the store.
    if (!prefs.auto_lock && !prefs.last_call_link && !prefs.last_chat && !prefs.downloads)
        return true;
    // The first setting that fails ends the function with its error, and the later ones aren't
    // tried.
    const auto moved = store.write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        if (prefs.auto_lock)
            TRY(Store::set_meta(db, "lock", bytes_of(lock_timing_of(*prefs.auto_lock))));
        if (prefs.last_call_link)
            TRY(Store::set_meta(db, "last_call_link", bytes_of(*prefs.last_call_link)));
        if (prefs.last_chat)
            TRY(Store::set_meta(db, "last_chat", bytes_of(*prefs.last_chat)));
        if (prefs.downloads)
            TRY(Store::set_meta(db, "downloads_dir", bytes_of(*prefs.downloads)));
        return {};
    });
    if (!moved)
        log::warn("velmo::settings", "the account doesn't take old settings: {}", moved.error().text());
    return moved.has_value();
}

} // namespace velmo::prefs
