#pragma once
#include "core/identity.h"
#include "core/shared_text.h"
#include "server/client_connection.h"

#include <compare>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace velmo::server {

/// Shared notes, each kept in memory while somebody has it open.
///
/// The edits of a note have a single order, given by its revisions, in which all editors receive them. An
/// edit based on an older revision is rejected: by then, its editor has received the newer edits, and sends
/// it again.
///
/// Programs that name the letters of a note (see SharedText) and programs that don't each have a pad of their
/// own for it, and hear of each other by copies. The former have `runs` in each frame. On a common pad, what
/// somebody writes without names would reach the others twice: here, and in a copy.
class Pads {
public:
    /// Handles a "pad-" frame from an account; returns false for other types.
    bool receive(Connection& connection, const AccountId& account, const json::Object& frame);
    /// Closes every note that this connection has open.
    void leave_all(Connection& connection);

private:
    enum class Letters : std::uint8_t { Plain, Named };
    struct Key {
        std::string note;
        Letters letters;
        auto operator<=>(const Key&) const = default;
    };
    using Selection = std::pair<std::int64_t, std::int64_t>;
    struct Editor {
        Connection* connection;
        /// Others recognize this editor by it, also after the server has restarted. So it must never be used
        /// again.
        std::string id;
        AccountId account;
        std::optional<Selection> selection{};
    };
    struct Pad {
        SharedText text;
        std::int64_t revision = 0;
        std::vector<Editor> editors{};

        Editor* find(const Connection& connection);
        json::Array people() const;
        void tell_others(const Connection& connection, const json::Object& frame) const;
    };

    void join(Connection& connection, const AccountId& account, const Key& key, const json::Object& frame);
    void edit(Connection& connection, const Key& key, const json::Object& frame);
    void select(Connection& connection, const Key& key, const json::Object& frame);
    void leave(Connection& connection, const Key& key);
    void take_out(Connection& connection, const Key& key);
    /// Removes editors who have fallen too far behind; they will join again.
    void drop_slow_editors(const Key& key);
    std::vector<Key> open_in(const Connection& connection);

    std::map<Key, Pad> m_pads;
};

} // namespace velmo::server
