/*
 * Creates envelopes, converts them to and from JSON through the record reader and writer, and
 * decides which of them notify. The traits of the type give the first answer; the fields of the
 * envelope then narrow it down.
 */
#include "core/envelope.h"

#include "core/ids.h"
#include "core/record_reader.h"
#include "core/record_writer.h"

namespace velmo {

namespace {

bool announces_group(const Envelope& envelope) { return envelope.conv_kind == "group"; }

bool adds_to_group(const Envelope& envelope) {
    return envelope.type == EnvelopeType::Conv && announces_group(envelope) && envelope.state == "added";
}

// Tests whether the fields are present, not their values: a history of false also means that the
// group isn't new.
bool is_new_group(const Envelope& envelope) {
    return envelope.type == EnvelopeType::Conv && announces_group(envelope) && !envelope.state &&
           !envelope.history && !envelope.timer;
}

bool is_secret(const Envelope& envelope) {
    return envelope.conv_kind == "secret" || (envelope.conv && envelope.conv->starts_with("s:"));
}

} // namespace

std::optional<EnvelopeType> envelope_type_of(std::string_view tag) {
    // Relies on the types counting from 0 without gaps.
    for (std::uint8_t type = 0; type < envelope_types; ++type)
        if (tag_of(static_cast<EnvelopeType>(type)) == tag)
            return static_cast<EnvelopeType>(type);
    return std::nullopt;
}

Envelope Envelope::make(EnvelopeType type) {
    Envelope envelope;
    envelope.type = type;
    envelope.id = new_message_id();
    envelope.ts = now_ms();
    return envelope;
}

std::string Envelope::to_json() const { return write_record<RecordForm::Wire>(*this); }

std::expected<Envelope, ReadError> Envelope::from_json(ByteView json) {
    std::expected<Envelope, ReadError> envelope;
    // Replaces the envelope, which may be partly filled by now, with the error.
    if (auto read = read_record(text_of(json), *envelope); !read)
        envelope = std::unexpected(ReadError{read.error().message()});
    return envelope;
}

bool Envelope::notifies() const {
    if (is_secret(*this) || !traits_of(type).notifies)
        return false;
    // A reaction without `on` counts as set; only an explicit false, which takes it back, stays
    // silent.
    if (type == EnvelopeType::Reaction)
        return on.value_or(true);
    return type != EnvelopeType::Conv || adds_to_group(*this) || is_new_group(*this);
}

bool Envelope::mentions_account(std::string_view account_id) const {
    if (!notifies() || !conv || !conv->starts_with("g:"))
        return false;
    // An absent `everyone` compares unequal to true, so it mentions nobody.
    return everyone == true || replies_to == account_id ||
           (mentions && std::ranges::count(*mentions, account_id) > 0);
}

json::Value Envelope::notify_value() const {
    // Comes before notifies(), which would answer these types with a plain true.
    if (type == EnvelopeType::ContactRequest || type == EnvelopeType::ContactAccept || adds_to_group(*this))
        return "request";
    return notifies();
}

} // namespace velmo
