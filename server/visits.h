#pragma once
#include <functional>
#include <unordered_set>
#include <utility>

namespace velmo::server {

class Visit;

/// The connections being served, so that the server can end them all before it is destroyed.
class Visits {
public:
    /// Ends all connections, including later ones, and calls `done` once none is left.
    void end_all(std::function<void()> done);

private:
    friend Visit;
    std::unordered_set<Visit*> m_open;
    std::function<void()> m_done;
};

/// A connection while it is being served.
class Visit {
public:
    /// `end` must make the code that serves it finish soon.
    Visit(Visits& visits, std::function<void()> end);
    ~Visit();
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

private:
    friend Visits;
    Visits& m_visits;
    std::function<void()> m_end;
};

} // namespace velmo::server
