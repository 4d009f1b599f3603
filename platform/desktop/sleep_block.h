#pragma once
#include <QDBusUnixFileDescriptor>
#include <QObject>

namespace velmo {

/// Keeps the PC awake while there is work to do. The screen may still turn off and lock.
class SleepBlock : public QObject {
public:
    void set(bool on);

private:
    bool m_on = false;
    QDBusUnixFileDescriptor m_block; ///< as long as it is open, the PC stays awake
};

} // namespace velmo
