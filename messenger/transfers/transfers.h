#pragma once
#include "messenger/desktop.h"
#include "messenger/engine/async.h"
#include "messenger/transfers/saved_copies.h"
#include "messenger/transfers/searches.h"

#include <atomic>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace velmo {

class StoreError;

/// The state of transfers that isn't in the database. Kept only in memory; can be used from any thread.
class Transfers {
public:
    Transfers(const asio::any_io_executor& executor, std::shared_ptr<Desktop> desktop);

    const std::shared_ptr<Desktop> desktop; ///< may be null

    /// Work that needs the network. It ends when the messenger stops.
    TaskGroup tasks;
    Searches searches;
    SavedCopies saved_copies;

    /// Limits how many files are transferred at once in each direction. The others wait in the order they
    /// came.
    AsyncLock downloads;
    AsyncLock receptions;
    AsyncLock uploads;
    AsyncLock questions; ///< for questions about missing files, and the answers
    /// Work that only moves bytes on this computer runs one at a time.
    AsyncLock opening; ///< files to be sent, with their small pictures
    AsyncLock reading_in;
    AsyncLock saving;
    AsyncLock tidying;
    std::atomic<bool> will_tidy = false; ///< somebody is waiting for their turn to do it

    /// Marks a file as being worked on for as long as the result exists, so that nobody else starts with it.
    /// Returns nothing if somebody else has claimed it.
    std::optional<AtEnd> claim(const std::string& file);

    /// The folder for received files while this messenger exists, overriding the account's setting.
    std::optional<std::filesystem::path> downloads_folder() const;
    void set_downloads_folder(std::optional<std::filesystem::path> folder);

    /// Why a received file couldn't be stored on this computer in the last attempt: "disk_full" or
    /// "write_failed". The user sees such a file as failed, whatever its row says.
    std::optional<std::string> why_not_kept(std::string_view file) const;
    void mark_not_kept(const std::string& file, const StoreError& reason);
    void mark_no_room(const std::string& file);
    void clear_not_kept(const std::string& file);

    /// How much of a file somebody has fetched from here, and when that was last reported.
    struct Progress {
        double fraction = 0;
        std::chrono::steady_clock::time_point time{};
    };
    std::optional<Progress> recipient_progress(const std::string& file, const AccountId& recipient) const;
    void set_recipient_progress(const std::string& file, const AccountId& recipient, double fraction);

    /// Keeps the computer awake for as long as the result exists.
    AtEnd stay_awake();

private:
    void count_movement(int change);

    mutable std::mutex m_lock;
    std::set<std::string> m_claimed;
    std::optional<std::filesystem::path> m_downloads_folder;
    std::map<std::string, std::string, std::less<>> m_not_kept;
    std::map<std::pair<std::string, AccountId>, Progress> m_recipients;

    std::mutex m_awake_lock; ///< also held while telling the desktop, so that it hears everything in order
    int m_moving = 0;
};

} // namespace velmo
