#pragma once
#include "core/json.h"

#include <map>
#include <memory>
#include <mutex>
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

private:
    mutable std::mutex m_lock;
    std::map<std::string, std::shared_ptr<LiveNote>, std::less<>> m_notes;
};

/// Whether a frame from the server is about a note. Pass such frames to take_frame().
bool is_about_note(const json::Object& frame);
void take_frame(MessengerState& state, const json::Object& frame);

} // namespace velmo::notes
