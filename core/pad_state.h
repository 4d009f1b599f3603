#pragma once
#include "core/text_op.h"

namespace velmo {

/// This device's side of one open shared note. The server puts everybody's edits in one order; the pad keeps
/// the text that the user sees, at most one edit that awaits its acknowledgement, and one that collects what
/// was typed meanwhile. It has no lock: its owner holds one around each call.
///
/// What is sent at once fits into one frame: of a large edit the rest waits, as if it were typed afterwards.
class PadState {
public:
    static constexpr std::size_t most_at_once = 9'000; ///< in UTF-16 units, of which each may take 6 bytes

    explicit PadState(std::string_view text);

    /// An edit to send to the server, and the revision that it is based on.
    struct Outgoing {
        TextOp op;
        std::uint64_t base;
    };

    /// The server's text. keep_local: what the user has typed survives as an edit of its own.
    std::optional<Outgoing> load(std::string_view text, std::uint64_t revision, bool keep_local);
    std::optional<Outgoing> local_edit(TextOp op);
    /// Takes in somebody else's edit and gives it as it was applied here. None: the pad is out of step.
    std::optional<TextOp> server_op(TextOp op, std::uint64_t revision);
    /// The same when somebody merged it with ours: what is left of ours goes out again once the server has
    /// refused the edit that is on its way.
    void merge(std::u16string server_text, std::uint64_t revision, const TextOp& ours);
    std::optional<Outgoing> ack(std::uint64_t revision);
    std::optional<Outgoing> resend(std::uint64_t revision);
    /// A position in the server's text, in ours.
    std::int64_t map_position(std::int64_t position) const;

    const std::u16string& text() const { return m_text; }
    /// What the server has, as far as it told.
    const std::u16string& server_text() const { return m_server_text; }
    /// The edit that awaits its acknowledgement.
    const std::optional<TextOp>& outstanding() const { return m_outstanding; }
    std::uint64_t revision() const { return m_revision; }
    bool has_pending() const { return m_outstanding.has_value() || m_buffer.has_value(); }
    /// All that the server doesn't have yet.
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
