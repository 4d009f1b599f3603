#pragma once
#include "core/json.h"

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {
class MessengerState;
}

namespace velmo::notes {

class LiveNote;

/// The currently open notes, by their names on the server.
class LiveNotes {
public:
    std::shared_ptr<LiveNote> find(std::string_view pad) const;
    std::shared_ptr<LiveNote> of(std::string_view conversation) const;
    std::vector<std::shared_ptr<LiveNote>> all() const;
    /// Returns the note that is already open, or that was closed a moment ago and isn't stored yet, instead
    /// of a second one.
    std::shared_ptr<LiveNote> open(std::shared_ptr<LiveNote> note);
    /// Call this once for each open(), after the note was stored.
    void close(LiveNote& note);

    /// Call this when a note is closed before the server has answered its join. That answer may still arrive
    /// in this session, and must be ignored even if the note was opened again.
    void expect_late_answer(const std::string& pad, const std::string& session);
    /// Whether a frame is such a late answer. Each is only recognized once.
    bool is_late_answer(const json::Object& frame, const std::string& session);

private:
    mutable std::mutex m_lock;
    std::map<std::string, std::shared_ptr<LiveNote>, std::less<>> m_notes;
    std::string m_late_session;
    std::multiset<std::string> m_late_answers; ///< expected in that session, by the note's name on the server
};

/// Whether a frame from the server is about a note. Pass such frames to take_frame().
bool is_about_note(const json::Object& frame);
void take_frame(MessengerState& state, const json::Object& frame);

} // namespace velmo::notes
