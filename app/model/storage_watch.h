#pragma once
#include <QObject>

#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>
#include <stop_token>

namespace velmo {

/// Looks every few seconds whether there is still room on the drives to which velmo writes.
class StorageWatch : public QObject {
    Q_OBJECT

public:
    explicit StorageWatch(const std::filesystem::path& account);
    ~StorageWatch() override { m_end.request_stop(); }

    bool full() const { return m_watched->full; }
    /// The folder for received files may lie on another drive.
    void set_downloads(const std::filesystem::path& folder);
    /// Something couldn't be written for want of room. The next look may find some.
    void find_full() { set_full(true); }

Q_SIGNALS:
    void changed();

private:
    struct Watched {
        std::mutex mutex;
        std::filesystem::path account;
        std::filesystem::path downloads;
        std::atomic<bool> full = false; ///< as the window knows it, which is woken for news only
    };
    static bool is_full(Watched& watched);
    void set_full(bool full);

    std::shared_ptr<Watched> m_watched = std::make_shared<Watched>();
    std::stop_source m_end;
};

} // namespace velmo
