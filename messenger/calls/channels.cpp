#include "messenger/calls/channels.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/log.h"
#include "messenger/calls/ringing.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"

#include <algorithm>
#include <limits>
#include <ranges>

namespace velmo::calls {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto look_after_every = 10s;
constexpr auto silent_for = 75s; ///< after this time without news, somebody counts as gone
constexpr auto announce_every = 30s;

auto meetings(const ChannelMembers& members) {
    return members | std::views::values | std::views::transform(&ChannelMember::meeting);
}

/// The meeting that a newcomer joins; null if nobody is there. A closed one doesn't count.
const Meeting* first_meeting(const ChannelMembers& members, const std::optional<Meeting>& closed = {}) {
    const Meeting* first = nullptr;
    for (const auto& [account, member] : members)
        if ((!first || member.meeting.precedes(*first)) && !(closed && closed->same_room(member.meeting)))
            first = &member.meeting;
    return first;
}

std::ptrdiff_t count_in(const ChannelMembers& members, const Meeting& meeting) {
    return std::ranges::count_if(meetings(members),
                                 [&](const Meeting& other) { return other.same_room(meeting); });
}

} // namespace

/// Each move interrupts the talk. Several who enter at the same moment need a few, and whoever invents ever
/// older rooms gets no more.
bool OwnChannel::may_move(std::int64_t now) {
    constexpr std::size_t most_moves = 3;
    constexpr std::int64_t within = 5 * 60'000;
    std::erase_if(moves, [&](std::int64_t moved) { return moved <= now - within || moved > now; });
    if (moves.size() >= most_moves)
        return false;
    moves.push_back(now);
    return true;
}

bool OwnChannel::settle(const ChannelMembers& others, std::int64_t now) {
    const auto before = meeting;
    if (const auto* first = first_meeting(others, closed); first && first->precedes(meeting))
        if (count_in(others, meeting) == 0 || first->same_room(meeting) || may_move(now))
            meeting = *first;
    if (count_in(others, meeting) > 0)
        was_shared = true;
    else if (others.empty() && std::exchange(was_shared, false))
        meeting = {Room::generate(false), now};
    return !meeting.same_room(before) || meeting.since != before.since;
}

void OwnChannel::change_room() {
    constexpr auto earliest = std::numeric_limits<std::int64_t>::min();
    closed = std::exchange(meeting, {Room::generate(false), std::max(meeting.since, earliest + 1) - 1});
    moves.clear();
}

const ChannelMembers& ChannelTable::of(std::string_view group) const {
    static const ChannelMembers nobody;
    const auto found = members.find(group);
    return found == members.end() ? nobody : found->second;
}

namespace channels {
namespace {

/// The announcement that the user is in a channel; nothing if they aren't. It gets its time before we look:
/// if they move or leave meanwhile, the news of that is newer for everybody.
std::optional<Envelope> own_presence(MessengerState& state) {
    auto envelope = state.envelope(EnvelopeType::Voice);
    const auto own = state.voice_channels->with([](ChannelTable& table) { return table.own; });
    if (!own)
        return std::nullopt;
    envelope.conv = own->group;
    envelope.state = "in";
    envelope.room = own->meeting.room.link();
    envelope.since = own->meeting.since;
    return envelope;
}

void tell_members(MessengerState& state, const Envelope& envelope) {
    for (const auto& account : people_of(state, *envelope.conv))
        if (state.presence.is_online(account))
            send_now(state, account, envelope);
}

void announce(MessengerState& state) {
    const auto envelope = own_presence(state);
    if (!envelope)
        return;
    state.voice_channels->with([](ChannelTable& table) {
        if (table.own)
            table.own->announced = Clock::now();
    });
    tell_members(state, *envelope);
}

void leave_call(MessengerState& state, const std::string& group,
                events::CallEnded::Reason reason = events::CallEnded::Reason::Ended) {
    const auto serial = state.calls->with([&](Table& table) -> std::optional<std::uint64_t> {
        const auto* call = table.current.get();
        return call && call->shown.voice_channel == group ? std::optional(call->serial) : std::nullopt;
    });
    if (serial)
        end(state, {reason}, serial);
}

/// Whether the user is in the call that belongs to the current room of the channel.
enum class Place : std::uint8_t { Outside, OtherRoom, Inside };
Place place_of(MessengerState& state, const OwnChannel& own) {
    return state.calls->with([&](Table& table) {
        const auto* call = table.current.get();
        if (!call || call->shown.voice_channel != own.group)
            return Place::Outside;
        return Meeting{call->room}.same_room(own.meeting) ? Place::Inside : Place::OtherRoom;
    });
}

/// Moves the user into the call of the channel's room, or out of it if they are alone there. The caller must
/// hold KnownCalls::entering.
awaitable<Result<>> follow(std::shared_ptr<MessengerState> state) {
    struct Now {
        OwnChannel own;
        bool has_company;
        bool is_alone;
    };
    const auto now = state->voice_channels->with([](ChannelTable& table) -> std::optional<Now> {
        if (!table.own)
            return std::nullopt;
        const auto& others = table.of(table.own->group);
        return Now{*table.own, count_in(others, table.own->meeting) > 0, others.empty()};
    });
    if (!now)
        co_return Result<>();
    const auto& own = now->own;
    const auto place = place_of(*state, own);
    if (place == (now->has_company ? Place::Inside : Place::Outside))
        co_return Result<>();
    using Reason = events::CallEnded::Reason;
    leave_call(*state, own.group, now->is_alone ? Reason::Ended : Reason::Withdrawn);
    if (!now->has_company)
        co_return Result<>();
    const auto started = co_await start(state, {.id = new_message_id(),
                                                .room = own.meeting.room,
                                                .conversation = own.group,
                                                .voice_channel = own.group,
                                                .muted = own.muted});
    if (!started) {
        log::warn("velmo_messenger::voice", "voice: the channel's call: {}", started.error().message());
        co_return started;
    }
    // Devices take a moment to start, and the user may have left or muted themselves in the meantime.
    const auto later = state->voice_channels->with([](ChannelTable& table) { return table.own; });
    if (!later || later->group != own.group)
        leave_call(*state, own.group);
    else if (later->muted != own.muted)
        switch_microphone(*state, !later->muted);
    co_return Result<>();
}

void follow_soon(MessengerState& state) {
    static constexpr auto run = [](std::shared_ptr<MessengerState> state) -> awaitable<void> {
        const auto turn = co_await state->calls->entering.lock();
        std::ignore = co_await follow(state);
    };
    state.spawn(run(state.shared_from_this()));
}

/// Changes who is in a group's channel and handles all the consequences.
template <class Change> void change(MessengerState& state, const std::string& group, Change change) {
    enum class Effect : std::uint8_t { None, Followed, Moved };
    const auto effect = state.voice_channels->with([&](ChannelTable& table) {
        auto& members = table.members[group];
        change(members);
        const bool is_own = table.own && table.own->group == group;
        const bool moved = is_own && table.own->settle(members, now_ms());
        if (members.empty())
            table.members.erase(group);
        return moved ? Effect::Moved : is_own ? Effect::Followed : Effect::None;
    });
    if (effect == Effect::Moved)
        announce(state);
    if (effect != Effect::None)
        follow_soon(state);
    state.emit(events::VoiceChannelChanged{group});
}

void forget(MessengerState& state, const std::string& group, const std::vector<AccountId>& accounts) {
    change(state, group, [&](ChannelMembers& members) {
        for (const auto& account : accounts)
            members.erase(account);
    });
}

/// Whether a newer announcement has already arrived. Two in quick succession can overtake each other; a clock
/// that was set back is treated differently.
bool is_overtaken(MessengerState& state, const std::string& group, const AccountId& account,
                  std::int64_t ts) {
    constexpr std::int64_t longest_way = 60'000;
    return state.voice_channels->with([&](ChannelTable& table) {
        auto& last = table.told[{group, account}];
        const bool is_older = ts < last && ts > last - longest_way;
        if (!is_older)
            last = ts;
        return is_older;
    });
}

/// Whether the user is still a member of the group whose channel they are in.
bool may_stay(MessengerState& state) {
    const auto own = state.voice_channels->with([](ChannelTable& table) { return table.own; });
    if (!own)
        return true;
    const auto group =
        state.store->read([&](sqlite::Connection& db) { return ConversationRow::get(db, own->group); });
    return group && *group && !(*group)->left;
}

std::int64_t last_departure(MessengerState& state, const std::string& group) {
    return state.store
        ->read([&](sqlite::Connection& db) {
            return db.one<std::int64_t>("SELECT coalesce(max(goneAt), 0) FROM groupPerson WHERE conv = ?",
                                        group);
        })
        .value_or(0);
}

/// Whoever can be talked to is there, also while no server brings their word.
std::set<AccountId> people_in_call(MessengerState& state) {
    return state.calls->with([](Table& table) {
        std::set<AccountId> found;
        if (table.current && table.current->shown.voice_channel)
            for (const auto& person : table.current->people | std::views::values)
                if (person.present && person.shown.account)
                    found.insert(*person.shown.account);
        return found;
    });
}

std::map<std::string, std::vector<AccountId>> silent_members(MessengerState& state) {
    return state.voice_channels->with([present = people_in_call(state)](ChannelTable& table) {
        std::map<std::string, std::vector<AccountId>> silent;
        for (const auto& [group, members] : table.members)
            for (const auto& [account, member] : members)
                if (member.heard < Clock::now() - silent_for && !present.contains(account))
                    silent[group].push_back(account);
        return silent;
    });
}

/// Runs for as long as somebody is in a channel that the user can see.
awaitable<void> look_after(std::shared_ptr<MessengerState> state) {
    asio::steady_timer timer(state->executor);
    for (bool is_needed = true; is_needed;) {
        timer.expires_after(look_after_every);
        co_await timer.async_wait(use_awaitable);
        if (!may_stay(*state))
            leave(*state);
        shut_out_leavers(*state);
        for (const auto& [group, accounts] : silent_members(*state))
            forget(*state, group, accounts);
        const bool is_due = state->voice_channels->with([](ChannelTable& table) {
            return table.own &&
                   (!table.own->announced || *table.own->announced <= Clock::now() - announce_every);
        });
        if (is_due)
            announce(*state);
        is_needed = state->voice_channels->with(
            [](ChannelTable& table) { return table.is_watched = table.own || !table.members.empty(); });
    }
}

void begin_to_look_after(MessengerState& state) {
    const bool is_watched =
        state.voice_channels->with([](ChannelTable& table) { return std::exchange(table.is_watched, true); });
    if (!is_watched)
        state.spawn(look_after(state.shared_from_this()));
}

Result<> check_membership(MessengerState& state, const std::string& group) {
    const auto row =
        TRY(state.store->read([&](sqlite::Connection& db) -> Result<std::optional<ConversationRow>> {
            return TRY(ConversationRow::get(db, group));
        }));
    if (!row)
        return std::unexpected(MessengerError::UnknownConversation);
    if (row->kind != ChatKind::Group || row->left || row->invite)
        return std::unexpected(MessengerError::NotAMember);
    return {};
}

} // namespace

bool is_full(const ChannelMembers& members) {
    const auto* first = first_meeting(members);
    return first && count_in(members, *first) >= largest;
}

void process(MessengerState& state, const std::string& group, const AccountId& account, std::int64_t ts,
             std::optional<Meeting> meeting) {
    if (is_overtaken(state, group, account, ts))
        return;
    if (meeting)
        begin_to_look_after(state);
    change(state, group, [&](ChannelMembers& members) {
        if (meeting)
            members.insert_or_assign(account, ChannelMember{std::move(*meeting), Clock::now()});
        else
            members.erase(account);
    });
}

void forget(MessengerState& state, const AccountId& account) {
    const auto groups = state.voice_channels->with([&](ChannelTable& table) {
        std::vector<std::string> found;
        for (const auto& [group, members] : table.members)
            if (members.contains(account))
                found.push_back(group);
        return found;
    });
    for (const auto& group : groups)
        forget(state, group, {account});
}

void announce_to(MessengerState& state, const AccountId& account) {
    const auto envelope = own_presence(state);
    if (envelope && std::ranges::count(people_of(state, *envelope->conv), account) > 0)
        send_now(state, account, *envelope);
}

awaitable<Result<>> join(std::shared_ptr<MessengerState> state, std::string group) {
    if (const auto may = check_membership(*state, group); !may)
        co_return may;
    enum class Answer : std::uint8_t { There, Full, Welcome };
    const auto answer = state->voice_channels->with([&](ChannelTable& table) {
        if (table.own && table.own->group == group)
            return Answer::There;
        return is_full(table.of(group)) ? Answer::Full : Answer::Welcome;
    });
    if (answer == Answer::There)
        co_return Result<>();
    if (answer == Answer::Full)
        co_return std::unexpected(MessengerError::TooMany);

    leave(*state);
    end(*state, {events::CallEnded::Reason::Left});
    const auto departure = last_departure(*state, group);
    state->voice_channels->with([&](ChannelTable& table) {
        const auto& members = table.of(group);
        const auto* first = first_meeting(members);
        table.own = {.group = group,
                     .meeting = first ? *first : Meeting{Room::generate(false), now_ms()},
                     .was_shared = first != nullptr,
                     .last_departure = departure};
    });
    begin_to_look_after(*state);
    announce(*state);
    if (const auto followed = co_await follow(state); !followed) {
        leave(*state, group); // otherwise the others would talk to somebody who isn't there
        co_return followed;
    }
    state->emit(events::VoiceChannelChanged{group});
    co_return Result<>();
}

void leave(MessengerState& state) {
    const auto own = state.voice_channels->with(
        [](ChannelTable& table) { return std::exchange(table.own, std::nullopt); });
    if (!own)
        return;
    leave_call(state, own->group, events::CallEnded::Reason::Left);
    auto envelope = state.envelope(EnvelopeType::Voice);
    envelope.conv = own->group;
    envelope.state = "out";
    tell_members(state, envelope);
    state.emit(events::VoiceChannelChanged{own->group});
}

void leave(MessengerState& state, std::string_view group) {
    if (state.voice_channels->with(
            [&](ChannelTable& table) { return table.own && table.own->group == group; }))
        leave(state);
}

void shut_out_leavers(MessengerState& state) {
    const auto group = state.voice_channels->with(
        [](ChannelTable& table) { return table.own ? table.own->group : std::string(); });
    if (group.empty())
        return;
    const auto departure = last_departure(state, group);
    const bool moves = state.voice_channels->with([&](ChannelTable& table) {
        if (!table.own || table.own->group != group || table.own->last_departure >= departure)
            return false;
        table.own->last_departure = departure;
        table.own->change_room();
        return true;
    });
    if (!moves)
        return;
    announce(state);
    change(state, group, [people = people_of(state, group)](ChannelMembers& members) {
        std::erase_if(members,
                      [&](const auto& member) { return std::ranges::count(people, member.first) == 0; });
    });
}

} // namespace channels
} // namespace velmo::calls
