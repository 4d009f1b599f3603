#pragma once
#include <QDBusUnixFileDescriptor>
#include <QObject>

namespace velmo {

/// Keeps the PC from falling asleep while there is something to do. Its screen may still go dark and lock.
class SleepBlock : public QObject {
public:
    void set(bool on);

private:
    bool m_on = false;
    QDBusUnixFileDescriptor m_block; ///< while it is open, the PC stays awake
};

} // namespace velmo
