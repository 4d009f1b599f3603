#pragma once
#include "core/group_record.h"
#include "core/status.h"

#include <tuple>

/// The wire format of every record: its keys and the members they stand for, in the order they are written.
/// Readers, writers and the canonical form are all built from these tables.
namespace velmo {

template <class T> inline constexpr bool is_optional = false;
template <class T> inline constexpr bool is_optional<std::optional<T>> = true;

template <class Record, class T> struct Field {
    std::string_view key;
    T Record::* member;
    /// Whether a member that isn't optional may be missing all the same; it then keeps its initial value.
    bool may_be_missing = is_optional<T>;
};

template <class Record> inline constexpr std::tuple<> fields;

template <>
inline constexpr auto fields<StickerRef> = std::tuple{
    Field{"set", &StickerRef::set},
    Field{"title", &StickerRef::title},
    Field{"emoji", &StickerRef::emoji},
};

template <>
inline constexpr auto fields<FileCore> = std::tuple{
    Field{"id", &FileCore::id},           Field{"name", &FileCore::name},
    Field{"mime", &FileCore::mime},       Field{"size", &FileCore::size},
    Field{"kind", &FileCore::kind},       Field{"sha256", &FileCore::sha256},
    Field{"thumb", &FileCore::thumb},     Field{"duration", &FileCore::duration},
    Field{"sticker", &FileCore::sticker},
};

template <>
inline constexpr auto fields<FileRef> = std::tuple{
    Field{"id", &FileRef::id},
    Field{"name", &FileRef::name},
    Field{"mime", &FileRef::mime},
    Field{"size", &FileRef::size},
    Field{"kind", &FileRef::kind},
    Field{"sha256", &FileRef::sha256},
    Field{"thumb", &FileRef::thumb},
    Field{"key", &FileRef::key},
    Field{"blob", &FileRef::blob},
    Field{"get", &FileRef::get},
    Field{"inline", &FileRef::inline_content},
    Field{"duration", &FileRef::duration},
    Field{"sticker", &FileRef::sticker},
};

template <>
inline constexpr auto fields<PollSpec> = std::tuple{
    Field{"q", &PollSpec::q},
    Field{"opts", &PollSpec::opts},
    Field{"multi", &PollSpec::multi},
};

template <>
inline constexpr auto fields<Member> = std::tuple{
    Field{"account", &Member::account},  Field{"ik", &Member::ik},
    Field{"name", &Member::name},        Field{"role", &Member::role},
    Field{"addedAt", &Member::added_at},
};

template <>
inline constexpr auto fields<SignedRecord> = std::tuple{
    Field{"rec", &SignedRecord::rec},
    Field{"sig", &SignedRecord::sig},
    Field{"spk", &SignedRecord::spk},
};

template <>
inline constexpr auto fields<Envelope> = std::tuple{
    Field{"v", &Envelope::v, true},
    Field{"type", &Envelope::type},
    Field{"id", &Envelope::id},
    Field{"ts", &Envelope::ts},
    Field{"conv", &Envelope::conv},
    Field{"convKind", &Envelope::conv_kind},
    Field{"name", &Envelope::name},
    Field{"ik", &Envelope::ik},
    Field{"account", &Envelope::account},
    Field{"intro", &Envelope::intro},
    Field{"text", &Envelope::text},
    Field{"reply", &Envelope::reply},
    Field{"fwd", &Envelope::fwd},
    Field{"mentions", &Envelope::mentions},
    Field{"repliesTo", &Envelope::replies_to},
    Field{"everyone", &Envelope::everyone},
    Field{"photo", &Envelope::photo},
    Field{"photoId", &Envelope::photo_id},
    Field{"target", &Envelope::target},
    Field{"emoji", &Envelope::emoji},
    Field{"on", &Envelope::on},
    Field{"ids", &Envelope::ids},
    Field{"state", &Envelope::state},
    Field{"file", &Envelope::file},
    Field{"poll", &Envelope::poll},
    Field{"choices", &Envelope::choices},
    Field{"title", &Envelope::title},
    Field{"members", &Envelope::members},
    Field{"timer", &Envelope::timer},
    Field{"history", &Envelope::history},
    Field{"sig", &Envelope::sig},
    Field{"spk", &Envelope::spk},
    Field{"cursor", &Envelope::cursor},
    Field{"recs", &Envelope::recs},
    Field{"next", &Envelope::next},
    Field{"until", &Envelope::until},
    Field{"have", &Envelope::have},
    Field{"room", &Envelope::room},
    Field{"video", &Envelope::video},
    Field{"since", &Envelope::since},
};

template <>
inline constexpr auto fields<GroupRecord> = std::tuple{
    Field{"v", &GroupRecord::v},
    Field{"conv", &GroupRecord::conv},
    Field{"id", &GroupRecord::id},
    Field{"ts", &GroupRecord::ts},
    Field{"author", &GroupRecord::author},
    Field{"name", &GroupRecord::name},
    Field{"type", &GroupRecord::type},
    Field{"text", &GroupRecord::text},
    Field{"reply", &GroupRecord::reply},
    Field{"fwd", &GroupRecord::fwd},
    Field{"mentions", &GroupRecord::mentions},
    Field{"everyone", &GroupRecord::everyone},
    Field{"file", &GroupRecord::file},
    Field{"ids", &GroupRecord::ids},
    Field{"poll", &GroupRecord::poll},
    Field{"target", &GroupRecord::target},
    Field{"choices", &GroupRecord::choices},
};

/// The user's own status in its stored form.
template <>
inline constexpr auto fields<MyStatus> = std::tuple{
    Field{"state", &MyStatus::state, true},
    Field{"stateUntil", &MyStatus::state_until},
    Field{"text", &MyStatus::text},
    Field{"emoji", &MyStatus::emoji},
    Field{"textUntil", &MyStatus::text_until},
};

} // namespace velmo
