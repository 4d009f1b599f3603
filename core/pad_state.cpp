#include "core/pad_state.h"

#include <algorithm>
#include <tuple>

namespace velmo {

PadState::PadState(std::string_view text) : m_text(textop::string_to_utf16(text)), m_server_text(m_text) {}

PadState::Outgoing PadState::send(const TextOp& op) {
    auto [now, later] = op.split(most_at_once);
    if (!later.is_noop())
        m_buffer = m_buffer ? later.compose(*m_buffer) : std::move(later);
    m_outstanding = std::move(now);
    return {*m_outstanding, m_revision};
}

std::optional<PadState::Outgoing> PadState::load(std::string_view text, std::uint64_t revision,
                                                 bool keep_local) {
    auto local = std::exchange(m_text, textop::string_to_utf16(text));
    m_server_text = m_text;
    m_revision = revision;
    m_outstanding.reset();
    m_buffer.reset();
    return keep_local ? local_edit(textop::diff(m_text, local)) : std::nullopt;
}

std::optional<PadState::Outgoing> PadState::local_edit(TextOp op) {
    if (op.is_noop())
        return std::nullopt;
    auto edited = op.apply(m_text);
    if (!edited)
        return std::nullopt;
    m_text = std::move(*edited);
    if (!m_outstanding)
        return send(op);
    auto both = m_buffer ? m_buffer->compose(op) : std::nullopt;
    m_buffer = both ? std::move(*both) : std::move(op);
    return std::nullopt;
}

std::optional<TextOp> PadState::server_op(TextOp op, std::uint64_t revision) {
    auto server_text = op.apply(m_server_text);
    if (!server_text)
        return std::nullopt;
    for (auto* pending : {&m_outstanding, &m_buffer}) {
        if (!*pending)
            continue;
        auto moved = (*pending)->transform(op);
        if (!moved)
            return std::nullopt;
        std::tie(*pending, op) = std::move(*moved);
    }
    auto edited = op.apply(m_text);
    if (!edited)
        return std::nullopt;
    m_text = std::move(*edited);
    m_server_text = std::move(*server_text);
    m_revision = revision;
    return op;
}

void PadState::merge(std::u16string server_text, std::uint64_t revision, const TextOp& ours) {
    m_text = ours.apply(server_text).value_or(server_text);
    m_server_text = std::move(server_text);
    m_revision = revision;
    m_buffer.reset();
    send(ours);
}

std::optional<PadState::Outgoing> PadState::ack(std::uint64_t revision) {
    m_revision = revision;
    if (m_outstanding)
        m_server_text = m_outstanding->apply(m_server_text).value_or(std::move(m_server_text));
    m_outstanding.reset();
    auto typed_meanwhile = std::exchange(m_buffer, std::nullopt);
    return typed_meanwhile ? std::optional(send(*typed_meanwhile)) : std::nullopt;
}

std::optional<PadState::Outgoing> PadState::resend(std::uint64_t revision) {
    if (!m_outstanding)
        return std::nullopt;
    m_revision = std::max(m_revision, revision);
    return Outgoing{*m_outstanding, m_revision};
}

TextOp PadState::pending() const {
    if (m_outstanding && m_buffer)
        return m_outstanding->compose(*m_buffer).value();
    return m_outstanding.value_or(TextOp());
}

std::int64_t PadState::map_position(std::int64_t position) const {
    for (const auto* pending : {&m_outstanding, &m_buffer})
        if (*pending)
            position = (*pending)->transform_position(position);
    return std::clamp<std::int64_t>(position, 0, m_text.size());
}

} // namespace velmo
