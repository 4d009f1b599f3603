#include "messenger/transfers/transfers.h"

#include "core/log.h"
#include "store/store_error.h"

namespace velmo {
namespace {

constexpr std::size_t downloads_at_once = 3;
constexpr std::size_t receptions_at_once = 3;
constexpr std::size_t uploads_at_once = 2;
constexpr std::size_t questions_at_once = 4;
constexpr auto disk_full = "disk_full";

} // namespace

Transfers::Transfers(const asio::any_io_executor& executor, std::shared_ptr<Desktop> desktop)
    : desktop(std::move(desktop)), tasks(executor), downloads(executor, downloads_at_once),
      receptions(executor, receptions_at_once), uploads(executor, uploads_at_once),
      questions(executor, questions_at_once), opening(executor), reading_in(executor), saving(executor),
      tidying(executor) {}

std::optional<AtEnd> Transfers::claim(const std::string& file) {
    std::lock_guard lock(m_lock);
    if (!m_claimed.insert(file).second)
        return std::nullopt;
    return AtEnd([this, file] {
        std::lock_guard release(m_lock);
        m_claimed.erase(file);
    });
}

std::optional<std::filesystem::path> Transfers::downloads_folder() const {
    std::lock_guard lock(m_lock);
    return m_downloads_folder;
}

void Transfers::set_downloads_folder(std::optional<std::filesystem::path> folder) {
    std::lock_guard lock(m_lock);
    m_downloads_folder = std::move(folder);
}

std::optional<std::string> Transfers::why_not_kept(std::string_view file) const {
    std::lock_guard lock(m_lock);
    const auto found = m_not_kept.find(file);
    return found == m_not_kept.end() ? std::nullopt : std::optional(found->second);
}

void Transfers::mark_not_kept(const std::string& file, const StoreError& reason) {
    log::warn("velmo_messenger", "file {} can't be kept: {}", file, reason.text());
    std::lock_guard lock(m_lock);
    m_not_kept.insert_or_assign(file, reason.disk_full() ? disk_full : "write_failed");
}

void Transfers::mark_no_room(const std::string& file) {
    std::lock_guard lock(m_lock);
    m_not_kept.insert_or_assign(file, disk_full);
}

void Transfers::clear_not_kept(const std::string& file) {
    std::lock_guard lock(m_lock);
    m_not_kept.erase(file);
}

std::optional<Transfers::Progress> Transfers::recipient_progress(const std::string& file,
                                                                 const AccountId& recipient) const {
    std::lock_guard lock(m_lock);
    const auto found = m_recipients.find({file, recipient});
    return found == m_recipients.end() ? std::nullopt : std::optional(found->second);
}

void Transfers::set_recipient_progress(const std::string& file, const AccountId& recipient, double fraction) {
    std::lock_guard lock(m_lock);
    m_recipients.insert_or_assign({file, recipient},
                                  Progress{.fraction = fraction, .time = std::chrono::steady_clock::now()});
}

AtEnd Transfers::stay_awake() {
    count_movement(1);
    return AtEnd([this] { count_movement(-1); });
}

void Transfers::count_movement(int change) {
    std::lock_guard lock(m_awake_lock);
    const bool was_moving = m_moving > 0;
    m_moving += change;
    if (desktop && was_moving != (m_moving > 0))
        desktop->stay_awake(!was_moving);
}

} // namespace velmo
