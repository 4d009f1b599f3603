#pragma once
#include <QSocketNotifier>

namespace velmo {

/// Quits the program cleanly when the system asks it to end: at the end of the session, or on Ctrl+C in its
/// terminal. A second request ends it immediately.
class Termination {
public:
    Termination();

private:
    QSocketNotifier m_asked;
};

} // namespace velmo
