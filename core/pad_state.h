#pragma once
#include "core/text_op.h"

namespace velmo {

/// This device's side of an open shared note. The server puts everybody's edits into one order. The pad holds
/// the text that the user sees, at most one edit that awaits its acknowledgement, and one that collects what
/// is typed in the meantime. It has no lock: its owner must hold one around each call.
///
/// Each edit fits into one frame; the rest of a larger one waits, as if it had been typed afterwards.
class PadState {
public:
    static constexpr std::size_t most_at_once = 9'000; ///< in UTF-16 units, each of which can take 6 bytes

    explicit PadState(std::string_view text);

    /// An edit for the server, and the revision that it is based on.
    struct Outgoing {
        TextOp op;
        std::uint64_t base;
    };

    /// Takes the server's text. With keep_local, what the user has typed survives as an edit of its own.
    std::optional<Outgoing> load(std::string_view text, std::uint64_t revision, bool keep_local);
    std::optional<Outgoing> local_edit(TextOp op);
    /// Applies somebody else's edit and returns it as it was applied here; returns nothing if the pad is out
    /// of step.
    std::optional<TextOp> server_op(TextOp op, std::uint64_t revision);
    /// Takes the server's text after somebody merged it with ours. What is left of our changes is sent again
    /// once the server has refused the edit that is on its way.
    void merge(std::u16string server_text, std::uint64_t revision, const TextOp& ours);
    std::optional<Outgoing> ack(std::uint64_t revision);
    std::optional<Outgoing> resend(std::uint64_t revision);
    /// Translates a position in the server's text into one in ours.
    std::int64_t map_position(std::int64_t position) const;

    const std::u16string& text() const { return m_text; }
    /// The server's text as far as it has told us.
    const std::u16string& server_text() const { return m_server_text; }
    /// The edit that awaits its acknowledgement.
    const std::optional<TextOp>& outstanding() const { return m_outstanding; }
    std::uint64_t revision() const { return m_revision; }
    bool has_pending() const { return m_outstanding.has_value() || m_buffer.has_value(); }
    /// Everything that the server doesn't have yet.
    TextOp pending() const;

private:
    Outgoing send(const TextOp& op);

    std::u16string m_text;
    std::u16string m_server_text;
    std::optional<TextOp> m_outstanding;
    std::optional<TextOp> m_buffer;
    std::uint64_t m_revision = 0;
};

} // namespace velmo
