#pragma once
#include <QSocketNotifier>

namespace velmo {

/// Quits the program in order when the system asks it to end: at the end of the session, or by Ctrl+C in its
/// terminal. The one who is asked twice ends at once.
class Termination {
public:
    Termination();

private:
    QSocketNotifier m_asked;
};

} // namespace velmo
