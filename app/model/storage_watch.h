#pragma once
#include <QTimer>

#include <filesystem>

namespace velmo {

/// Looks every few seconds whether there is still room on the drive of the account.
class StorageWatch : public QObject {
    Q_OBJECT

public:
    explicit StorageWatch(std::filesystem::path folder);

    bool full() const { return m_full; }

Q_SIGNALS:
    void changed();

private:
    void look();

    std::filesystem::path m_folder;
    QTimer m_pause;
    bool m_full = false;
};

} // namespace velmo
