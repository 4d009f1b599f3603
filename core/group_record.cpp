#include "core/group_record.h"

#include "core/ids.h"
#include "core/labels.h"
#include "core/record_reader.h"
#include "core/record_writer.h"

#include <algorithm>
#include <cmath>

namespace velmo {

namespace {

std::string signed_message(std::string_view record) {
    std::string message(labels::record);
    message += '|';
    message += record;
    return message;
}

/// Whether messages of this type are signed and this one has everything its record needs.
bool has_record(const Envelope& envelope) {
    if (!envelope.conv || !envelope.conv->starts_with("g:") || !traits_of(envelope.type).is_signed)
        return false;
    switch (envelope.type) {
    case EnvelopeType::File:
        return envelope.file.has_value();
    case EnvelopeType::Delete:
        return envelope.ids.has_value();
    case EnvelopeType::Vote:
    case EnvelopeType::PollEnd:
        return envelope.target.has_value();
    case EnvelopeType::Edit:
        return envelope.target && envelope.text;
    default:
        return true;
    }
}

void copy_text(const Envelope& envelope, GroupRecord& record) {
    record.text = envelope.text;
    record.mentions = envelope.mentions;
    if (envelope.everyone == true)
        record.everyone = true;
}

void copy_message(const Envelope& envelope, GroupRecord& record) {
    copy_text(envelope, record);
    record.name = envelope.name;
    record.reply = envelope.reply;
    record.fwd = envelope.fwd;
}

/// A duration that isn't finite is sent as null and arrives as absent, so signing it would break the
/// signature.
FileCore signed_file(const FileRef& file) {
    auto core = file.core();
    if (core.duration && !std::isfinite(*core.duration))
        core.duration.reset();
    return core;
}

} // namespace

std::string GroupRecord::to_json() const { return write_record<RecordForm::Canonical>(*this); }

GroupRecord::Signed GroupRecord::sign(const Identity& identity) const {
    auto record = to_json();
    auto signature = identity.sign(bytes_of(signed_message(record)));
    return {std::move(record), signature, identity.public_key()};
}

std::optional<GroupRecord> GroupRecord::verify(ByteView text, ByteView signature, ByteView public_key) {
    if (!verify_signature(public_key, bytes_of(signed_message(text_of(text))), signature))
        return std::nullopt;
    GroupRecord record;
    if (!read_record(text_of(text), record) || record.author != account_id_of_bytes(public_key))
        return std::nullopt;
    return record;
}

std::optional<GroupRecord> record_body(const Envelope& envelope, std::string_view author) {
    if (!has_record(envelope))
        return std::nullopt;
    GroupRecord record;
    record.conv = *envelope.conv;
    record.id = envelope.id;
    record.ts = envelope.ts;
    record.author = author;
    record.type = tag_of(envelope.type);
    if (traits_of(envelope.type).message)
        copy_message(envelope, record);
    switch (envelope.type) {
    case EnvelopeType::Text:
        record.poll = envelope.poll;
        break;
    case EnvelopeType::File:
        record.file = signed_file(*envelope.file);
        break;
    case EnvelopeType::Edit:
        copy_text(envelope, record);
        record.target = envelope.target;
        break;
    case EnvelopeType::Delete:
        record.ids = envelope.ids;
        break;
    case EnvelopeType::Vote:
        record.choices = envelope.choices.value_or(std::vector<std::int64_t>());
        [[fallthrough]];
    default:
        record.target = envelope.target;
    }
    return record;
}

Envelope envelope_of(const GroupRecord& record) {
    Envelope envelope;
    envelope.type = envelope_type_of(record.type).value_or(envelope.type);
    envelope.id = record.id;
    envelope.ts = record.ts;
    envelope.conv = record.conv;
    envelope.name = record.name;
    envelope.text = record.text;
    envelope.reply = record.reply;
    envelope.fwd = record.fwd;
    envelope.mentions = record.mentions;
    envelope.everyone = record.everyone;
    if (record.file)
        envelope.file = FileRef::from_core(*record.file);
    envelope.ids = record.ids;
    envelope.poll = record.poll;
    envelope.target = record.target;
    envelope.choices = record.choices;
    return envelope;
}

} // namespace velmo
