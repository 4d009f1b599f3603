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

/// The files that are on their way, as far as no row of the database tells it. Lives in memory only, and any
/// thread may use it.
class Transfers {
public:
    Transfers(const asio::any_io_executor& executor, std::shared_ptr<Desktop> desktop);

    const std::shared_ptr<Desktop> desktop; ///< may be missing

    /// What needs the network. It ends when the messenger stops.
    TaskGroup tasks;
    Searches searches;
    SavedCopies saved_copies;

    /// How many files travel at once, each on its road. The others wait in the order in which they came.
    AsyncLock downloads;
    AsyncLock receptions;
    AsyncLock uploads;
    AsyncLock questions; ///< about files that somebody lacks, with their answers
    /// What only moves bytes on this computer goes one after the other.
    AsyncLock opening; ///< files to be sent, with their small pictures
    AsyncLock reading_in;
    AsyncLock saving;
    AsyncLock tidying;
    std::atomic<bool> will_tidy = false; ///< somebody waits for their turn to do it

    /// Says that a file is being worked on, until it goes. Nobody else begins with it meanwhile.
    class [[nodiscard]] Claim {
    public:
        Claim(Transfers& transfers, std::string file) : m_transfers(&transfers), m_file(std::move(file)) {}
        Claim(Claim&& other) noexcept
            : m_transfers(std::exchange(other.m_transfers, nullptr)), m_file(std::move(other.m_file)) {}
        Claim& operator=(Claim&&) = delete;
        ~Claim() {
            if (m_transfers)
                m_transfers->release(m_file);
        }

    private:
        Transfers* m_transfers;
        std::string m_file;
    };
    /// None when somebody has it.
    std::optional<Claim> claim(const std::string& file);

    /// Where received files go as long as this messenger lives, whatever the account says.
    std::optional<std::filesystem::path> downloads_folder() const;
    void set_downloads_folder(std::optional<std::filesystem::path> folder);

    /// Why a received file couldn't be kept on this computer, since the last attempt: "disk_full" or
    /// "write_failed". To the user that is a failed file, whatever its row says.
    std::optional<std::string> why_not_kept(std::string_view file) const;
    void note_not_kept(const std::string& file, const StoreError& reason);
    void note_no_room(const std::string& file);
    void clear_not_kept(const std::string& file);

    /// How much of an own file somebody has fetched, and when that was last told.
    struct Progress {
        double fraction = 0;
        std::chrono::steady_clock::time_point time{};
    };
    std::optional<Progress> recipient_progress(const std::string& file, const AccountId& recipient) const;
    void note_recipient_progress(const std::string& file, const AccountId& recipient, double fraction);

    /// Keeps the computer awake while it lives.
    class [[nodiscard]] Movement {
    public:
        explicit Movement(Transfers& transfers) : m_transfers(&transfers) { transfers.count_movement(1); }
        Movement(Movement&& other) noexcept : m_transfers(std::exchange(other.m_transfers, nullptr)) {}
        Movement& operator=(Movement&&) = delete;
        ~Movement() {
            if (m_transfers)
                m_transfers->count_movement(-1);
        }

    private:
        Transfers* m_transfers;
    };

private:
    void release(const std::string& file);
    void count_movement(int change);

    mutable std::mutex m_lock;
    std::set<std::string> m_claimed;
    std::optional<std::filesystem::path> m_downloads_folder;
    std::map<std::string, std::string, std::less<>> m_not_kept;
    std::map<std::pair<std::string, AccountId>, Progress> m_recipients;

    std::mutex m_awake_lock; ///< also held while the desktop is told: it hears everything in order
    int m_moving = 0;
};

} // namespace velmo
