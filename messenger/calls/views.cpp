#include "core/ids.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/own_media.h"
#include "messenger/calls/table.h"
#include "messenger/engine/state.h"
#include "messenger/records/names.h"

#include <algorithm>
#include <ranges>

/// What a window shows about calls.
namespace velmo::views {
namespace {

/// The call's record together with what the media know themselves.
Call shown(const calls::OwnCall& running) {
    auto call = running.shown;
    const auto& media = *running.media;
    call.mic = media.tracks.microphone->is_on();
    call.lacks_microphone = call.mic && media.headset->lacks_microphone();
    call.camera = media.is_on(calls::Medium::Camera);
    call.sound = media.is_on(calls::Medium::Sound);
    if (!media.is_on(calls::Medium::Screen))
        call.shared_screen.reset();
    for (const auto& person : running.people | std::views::values)
        if (person.present)
            call.members.push_back(person.shown);
    return call;
}

/// The name by which the user knows them, or the beginning of their id.
std::string name_or_short_id(MessengerState& state, const AccountId& account) {
    auto name = state.store->read([&](sqlite::Connection& db) { return names::display_name(db, account); });
    if (name && !name->empty())
        return std::move(*name);
    std::string id = account.substr(0, 6);
    std::ranges::transform(id, id.begin(), [](unsigned char letter) { return std::toupper(letter); });
    return id;
}

} // namespace

std::optional<Call> call(const Messenger& messenger) {
    return messenger.state().calls->with([](calls::Table& table) {
        return table.current ? std::optional(shown(*table.current)) : std::nullopt;
    });
}

std::optional<Call> ended_call(const Messenger& messenger) {
    return messenger.state().calls->with([](calls::Table& table) { return table.ended; });
}

std::string caller_name(const Messenger& messenger, const AccountId& account) {
    return name_or_short_id(messenger.state(), account);
}

std::vector<CallLink> recent_call_links(const Messenger& messenger) {
    constexpr std::int64_t kept_for = 6 * 3'600'000;
    return messenger.state().calls->with([](calls::Table& table) {
        std::erase_if(table.links,
                      [now = now_ms()](const auto& link) { return now - link.created_at >= kept_for; });
        return std::vector(table.links.rbegin(), table.links.rend());
    });
}

std::optional<RingingCall> ringing_call(const Messenger& messenger) {
    auto& state = messenger.state();
    auto offer = state.calls->with([](calls::Table& table) { return table.ringing; });
    if (!offer)
        return std::nullopt;
    auto name = name_or_short_id(state, offer->caller);
    return RingingCall{.id = std::move(offer->id),
                       .conversation = std::move(offer->conversation),
                       .caller = std::move(offer->caller),
                       .caller_name = std::move(name),
                       .since = offer->since,
                       .video = offer->video};
}

std::vector<GroupCall> group_calls(const Messenger& messenger) {
    constexpr std::int64_t kept_for = 6LL * 60 * 60 * 1000;
    auto found = messenger.state().calls->with([](calls::Table& table) {
        std::erase_if(table.of_groups,
                      [](const auto& entry) { return entry.second.since <= now_ms() - kept_for; });
        std::vector<GroupCall> shown;
        for (const auto& call : table.of_groups | std::views::values)
            shown.push_back({call.id, call.conversation, call.caller, call.since, call.video});
        return shown;
    });
    std::ranges::sort(found, std::greater(), &GroupCall::since);
    return found;
}

std::vector<events::CallChat> call_chat(const Messenger& messenger) {
    return messenger.state().calls->with([](calls::Table& table) {
        return table.current ? table.current->chat : std::vector<events::CallChat>();
    });
}

std::vector<CallFile> call_files(const Messenger& messenger) {
    return messenger.state().calls->with([](calls::Table& table) {
        std::vector<CallFile> files;
        if (table.current)
            for (const auto& file : table.current->files)
                files.push_back(file.shown);
        return files;
    });
}

VoiceChannel voice_channel(const Messenger& messenger, std::string_view group) {
    return messenger.state().voice_channels->with([&](calls::ChannelTable& table) {
        const auto& members = table.of(group);
        VoiceChannel channel;
        for (const auto& account : members | std::views::keys)
            channel.members.push_back(account);
        channel.joined = table.own && table.own->group == group;
        channel.muted = channel.joined && table.own->muted;
        channel.full = !channel.joined && calls::channels::is_full(members);
        return channel;
    });
}

std::optional<std::string> current_voice_channel(const Messenger& messenger) {
    return messenger.state().voice_channels->with([](calls::ChannelTable& table) {
        return table.own ? std::optional(table.own->group) : std::nullopt;
    });
}

} // namespace velmo::views
