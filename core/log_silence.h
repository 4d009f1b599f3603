#pragma once

namespace velmo::log {

/// While an object of this class exists, the components of an account write no log lines: those name people
/// and files, and some accounts must stay hidden. Lines of the program itself, under "velmo", are still
/// written.
class Silence {
public:
    Silence();
    ~Silence();
    Silence(const Silence&) = delete;
    Silence& operator=(const Silence&) = delete;
};

} // namespace velmo::log
