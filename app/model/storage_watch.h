#pragma once
#include <QObject>

#include <filesystem>
#include <stop_token>

namespace velmo {

/// Looks every few seconds whether there is still room on the drive of the account.
class StorageWatch : public QObject {
    Q_OBJECT

public:
    explicit StorageWatch(const std::filesystem::path& folder);
    ~StorageWatch() override { m_end.request_stop(); }

    bool full() const { return m_full; }

Q_SIGNALS:
    void changed();

private:
    void set_full(bool full);

    std::stop_source m_end;
    bool m_full = false;
};

} // namespace velmo
