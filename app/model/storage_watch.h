#pragma once
#include <QObject>

#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>
#include <stop_token>

namespace velmo {

/// Regularly checks whether there is still space on the drives that velmo writes to.
class StorageWatch : public QObject {
    Q_OBJECT

public:
    explicit StorageWatch(const std::filesystem::path& account);
    ~StorageWatch() override { m_end.request_stop(); }

    bool full() const { return m_watched->full; }
    /// The folder for received files may lie on another drive.
    void set_downloads(const std::filesystem::path& folder);
    /// Something couldn't be written because the drive is full. The next check may find space again.
    void find_full() { set_full(true); }

Q_SIGNALS:
    void changed();

private:
    struct Watched {
        std::mutex mutex;
        std::filesystem::path account;
        std::filesystem::path downloads;
        /// As last reported to the window, which is only woken up for changes.
        std::atomic<bool> full = false;
    };
    static bool is_full(Watched& watched);
    void set_full(bool full);

    std::shared_ptr<Watched> m_watched = std::make_shared<Watched>();
    std::stop_source m_end;
};

} // namespace velmo
