#pragma once

namespace velmo::log {

/// While one of these lives, the components of an account write nothing: their lines name people and files,
/// and there are accounts that nobody may know of. What the program itself says, under "velmo", is still
/// written.
class Silence {
public:
    Silence();
    ~Silence();
    Silence(const Silence&) = delete;
    Silence& operator=(const Silence&) = delete;
};

} // namespace velmo::log
