#pragma once
#include "core/identity.h"
#include "core/shared_text.h"
#include "server/client_connection.h"

#include <unordered_map>
#include <utility>
#include <vector>

namespace velmo::server {

/// Shared notes, each kept in memory while somebody has it open.
///
/// The edits of a note have a single order, given by its revisions, in which all editors receive them. An
/// edit based on an older revision is rejected: by then, its editor has received the newer edits, and sends
/// it again.
///
/// Each letter has a name, see SharedText. Editors whose programs don't know that get the plain text, and the
/// server names what they write.
class Pads {
public:
    /// Handles a "pad-" frame from an account; returns false for other types.
    bool receive(Connection& connection, const AccountId& account, const json::Object& frame);
    /// Closes every note that this connection has open.
    void leave_all(Connection& connection);

private:
    using Selection = std::pair<std::int64_t, std::int64_t>;
    struct Editor {
        Connection* connection;
        /// Others recognize this editor by it, also after the server has restarted. So it must never be used
        /// again.
        std::string id;
        AccountId account;
        bool knows_names = false;
        LetterName next; ///< for this editor's letters if they have none
        std::optional<Selection> selection{};
    };
    struct Pad {
        SharedText text;
        bool is_named = false; ///< otherwise, the first editor who knows names gives them
        std::int64_t revision = 0;
        std::vector<Editor> editors{};

        Editor* find(const Connection& connection);
        json::Array people() const;
        void take_names(const json::Object& frame);
        void tell_others(const Connection& connection, const json::Object& frame) const;
    };

    void join(Connection& connection, const AccountId& account, const std::string& id,
              const json::Object& frame);
    void edit(Connection& connection, const std::string& id, const json::Object& frame);
    void select(Connection& connection, const std::string& id, const json::Object& frame);
    void leave(Connection& connection, const std::string& id);
    void take_out(Connection& connection, const std::string& id);
    /// Removes editors who have fallen too far behind; they will join again.
    void drop_slow_editors(const std::string& id);
    std::vector<std::string> open_in(const Connection& connection);

    std::unordered_map<std::string, Pad> m_pads;
};

} // namespace velmo::server
