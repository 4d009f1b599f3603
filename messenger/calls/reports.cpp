#include "messenger/calls/reports.h"

#include "core/file_names.h"
#include "core/ids.h"
#include "core/log.h"
#include "core/text.h"
#include "messenger/calls/call_files.h"
#include "messenger/calls/own_media.h"
#include "messenger/calls/ringing.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/calls/volumes.h"
#include "messenger/engine/state.h"
#include "messenger/limits.h"
#include "messenger/records/names.h"

#include <array>

namespace velmo::calls {
namespace {

namespace report = rtc::call_report;
using Reason = events::CallEnded::Reason;

constexpr float speaking_from = 0.5F;
constexpr int quiet_until_silent = 4;
// Keeps people who send without end from filling the memory or the window's list.
constexpr std::size_t most_lines = 1000;
constexpr std::size_t longest_word = 100; ///< the limit for other texts about a file

/// Speaking starts immediately and ends after a pause. Returns the new state if it changed.
std::optional<bool> hear(float level, bool& speaking, int& quiet) {
    if (level >= speaking_from) {
        quiet = 0;
        return std::exchange(speaking, true) ? std::nullopt : std::optional(true);
    }
    if (!speaking || ++quiet < quiet_until_silent)
        return std::nullopt;
    quiet = 0;
    speaking = false;
    return false;
}

/// Updates the record of the call, which stays locked meanwhile, and collects the consequences.
class Reader {
public:
    explicit Reader(OwnCall& call) : m_call(call) {}

    std::vector<Event> events{};
    std::optional<Ending> ending{};
    bool awaits_others = false; ///< the call was just connected, and nobody else has appeared yet
    bool may_be_alone = false;
    /// Whether it is time to check that the user's own media are still being delivered.
    bool is_time_to_check = false;
    std::optional<std::string> arrived{}; ///< a file that has become complete

    void on(report::OwnId& own) { m_call.shown.own_peer = std::move(own.id); }

    void on(const report::Link& link) {
        const bool is_reconnecting =
            m_call.room.server && m_call.welcomed && link.state == rtc::RoomState::Connecting;
        if (std::exchange(m_call.shown.reconnecting, is_reconnecting) != is_reconnecting) {
            // While the connection is lost, nobody reports that somebody has stopped speaking.
            for (auto& [peer, person] : m_call.people)
                if (is_reconnecting && std::exchange(person.shown.speaking, false))
                    pass(report::Speaking{peer, false});
            tell_changed();
        }
        if (link.state == rtc::RoomState::Joined && !std::exchange(m_call.welcomed, true)) {
            tell_changed();
            awaits_others = true;
        } else if (link.state == rtc::RoomState::Unauthorized)
            ending = Ending{Reason::Refused, "auth"};
        else if (link.state == rtc::RoomState::Full)
            ending = Ending{Reason::Refused, "full"};
    }

    void on(const report::PeerSeen& seen) { m_call.person(seen.peer); }

    void on(const report::PeerJoined& joined) {
        m_call.slept = time_asleep();
        if (std::exchange(m_call.person(joined.peer).present, true))
            return;
        if (!m_call.shown.connected_at) {
            m_call.shown.connected_at = now_ms();
            tell<events::CallConnected>();
        }
        pass(joined);
        tell_changed();
    }

    void on(const report::PeerLeft& left) {
        const auto gone = m_call.people.extract(left.peer);
        if (!gone.empty() && gone.mapped().present) {
            pass(left);
            tell_changed();
        }
        ++m_call.departures;
        const bool is_deserted = m_call.shown.connected_at && m_call.is_for_two();
        may_be_alone = (m_call.ended_elsewhere || is_deserted) && !m_call.anybody_present();
        // For a while, the room may still name somebody whose program has died.
        awaits_others = !m_call.shown.connected_at && m_call.people.empty();
    }

    void on(report::PeerVerified& verified) {
        auto& person = m_call.person(verified.peer).shown;
        person.account = std::move(verified.account);
        person.name = std::move(verified.name);
        tell_changed();
    }
    void on(const report::PeerName& named) {
        auto& person = m_call.person(named.peer).shown;
        // The name by which the user knows somebody takes precedence over what they call themselves.
        if (person.account && !person.name.empty())
            return;
        person.name = text::clip(named.name, longest_name);
        tell_changed();
    }

    void on(const report::PeerMic& mic) {
        auto& person = m_call.person(mic.peer);
        if (std::exchange(person.mic, mic.on) == mic.on)
            return;
        person.shown.mic = mic.on;
        if (!mic.on && std::exchange(person.shown.speaking, false))
            pass(report::Speaking{mic.peer, false});
        pass(mic);
        tell_changed();
    }

    void on(const report::Speaking& speaking) {
        const bool is_own = speaking.peer == m_call.shown.own_peer;
        auto& is_speaking = is_own ? m_call.shown.speaking : m_call.person(speaking.peer).shown.speaking;
        is_speaking = speaking.on;
        pass(speaking);
    }

    /// Calls on the media server report directly who is speaking.
    void on(report::Levels& levels) {
        const bool listens = !m_call.room.server;
        m_call.shown.level = levels.own;
        if (listens)
            if (const auto now = hear(levels.own, m_call.shown.speaking, m_call.quiet_reports))
                pass(report::Speaking{m_call.shown.own_peer, *now});
        for (const auto& [peer, level] : levels.peers) {
            const auto found = m_call.people.find(peer);
            if (found == m_call.people.end())
                continue;
            auto& person = found->second;
            person.shown.level = level;
            if (listens)
                if (const auto now = hear(level, person.shown.speaking, person.quiet_reports))
                    pass(report::Speaking{peer, *now});
        }
        pass(std::move(levels));
        is_time_to_check = true;
    }

    void on(report::Caption& caption) { pass(std::move(caption)); }

    void on(const report::PeerScreen& screen) {
        if (screen.peer == m_call.shown.own_peer)
            return;
        auto& person = m_call.person(screen.peer);
        person.screen = screen.on;
        const bool was_on = std::exchange(person.shown.screen, screen.on);
        if (!screen.on && std::exchange(person.screen_comes, false))
            pass(report::PeerVideo{screen.peer, VideoKind::Screen, false});
        else if (was_on == screen.on)
            return;
        tell_changed();
    }

    void on(const report::PeerVideo& video) {
        auto& person = m_call.person(video.peer);
        const bool is_screen = video.kind == VideoKind::Screen;
        bool changed =
            std::exchange(is_screen ? person.screen_comes : person.shown.camera, video.on) != video.on;
        // The last pictures can arrive after the announcement that there will be no more.
        if (is_screen && video.on && person.screen != false)
            changed |= !std::exchange(person.shown.screen, true);
        if (!changed)
            return;
        pass(video);
        tell_changed();
    }

    void on(const report::PeerWatch& watch) { pass(watch); }

    void on(const report::PeerMusic& music) {
        auto& person = m_call.person(music.peer).shown;
        person.sound = music.on;
        person.sound_app.reset();
        if (music.on && music.app && !music.app->empty())
            person.sound_app = text::clip(*music.app, longest_name);
        tell_changed();
    }

    void on(report::Chat& chat) {
        if (text::longer_than(chat.id, longest_id))
            return;
        add_line({.call = m_call.shown.id,
                  .id = std::move(chat.id),
                  .peer = chat.peer,
                  .text = text::clip(chat.text, longest_text),
                  .file = {},
                  .ts = chat.ts,
                  .own = chat.peer == m_call.shown.own_peer});
    }

    void on(report::FileOffered& offered) {
        if (offered.peer == m_call.shown.own_peer) {
            auto& file = add_file(offered.peer, std::move(offered.file), std::nullopt);
            file.shown.saved_as = file.path;
            return;
        }
        // Others in the call know the ids of its files and must not be able to replace them.
        if (text::longer_than(offered.file.id, longest_id) || m_call.received_file(offered.file.id))
            return;
        offered.file.name = received_file_name(offered.file.name);
        for (auto* word : {&offered.file.mime, &offered.file.kind})
            *word = text::clip(*word, longest_word);
        const auto sender = m_call.people.find(offered.peer);
        add_file(offered.peer, std::move(offered.file),
                 sender == m_call.people.end() ? std::nullopt : sender->second.shown.account);
    }
    void on(const report::FileProgress& progress) {
        if (auto* file = file_from(progress.peer, progress.file)) {
            file->shown.progress = std::min(progress.progress, 1.0);
            tell<events::CallFile>(progress.file);
        }
    }
    void on(report::FileComplete& complete) {
        auto* file = file_from(complete.peer, complete.file.id);
        if (!file || file->shown.failed)
            return;
        const auto sender = m_call.people.find(complete.peer);
        if (sender != m_call.people.end() && sender->second.shown.account)
            file->account = sender->second.shown.account;
        file->shown.progress = 1;
        file->shown.complete = true;
        if (!file->shown.own)
            arrived = complete.file.id;
        tell<events::CallFile>(complete.file.id);
    }
    void on(const report::FileFailed& failed) {
        auto* file = file_from(failed.peer, failed.file);
        if (!file)
            return;
        file->shown.failed = true;
        file->shown.complete = false;
        file->path.clear();
        tell<events::CallFile>(failed.file);
    }

    void on(report::Notice& notice) { pass(std::move(notice)); }
    void on(const report::Locked& locked) {
        m_call.shown.locked = locked.on;
        tell_changed();
    }
    void on(report::Closed& closed) { ending = Ending{Reason::Closed, std::move(closed.reason)}; }
    void on(report::Refused& refused) { ending = Ending{Reason::Refused, std::move(refused.reason)}; }

private:
    template <class Kind, class... Values> void tell(Values&&... values) {
        events.emplace_back(Kind{m_call.shown.id, std::forward<Values>(values)...});
    }
    void tell_changed() { tell<events::CallChanged>(); }
    template <class Report> void pass(Report report) {
        events.emplace_back(events::InCall<Report>{std::move(report), m_call.shown.id});
    }

    /// A repeated line is stored only once, because the window identifies lines by their ids.
    void add_line(events::CallChat line) {
        if (std::ranges::find(m_call.chat, line.id, &events::CallChat::id) != m_call.chat.end())
            return;
        if (m_call.chat.size() >= most_lines)
            m_call.chat.erase(m_call.chat.begin());
        events.emplace_back(m_call.chat.emplace_back(std::move(line)));
    }

    File* file_from(std::string_view peer, std::string_view id) {
        const auto found = std::ranges::find_if(
            m_call.files, [&](const File& file) { return file.shown.id == id && file.shown.peer == peer; });
        return found == m_call.files.end() ? nullptr : &*found;
    }

    File& add_file(const std::string& peer, rtc::CallFile file, std::optional<AccountId> account) {
        const bool is_own = peer == m_call.shown.own_peer;
        add_line({.call = m_call.shown.id,
                  .id = file.id,
                  .peer = peer,
                  .text = file.name,
                  .file = file.id,
                  .ts = now_ms(),
                  .own = is_own});
        tell<events::CallFile>(file.id);
        return m_call.files.emplace_back(File{.shown = {.id = std::move(file.id),
                                                        .peer = peer,
                                                        .name = std::move(file.name),
                                                        .mime = std::move(file.mime),
                                                        .size = static_cast<std::int64_t>(file.size),
                                                        .own = is_own},
                                              .kind = std::move(file.kind),
                                              .path = std::move(file.path),
                                              .account = std::move(account)});
    }

    OwnCall& m_call;
};

constexpr std::array media{std::pair(Medium::Camera, "camera_lost"), std::pair(Medium::Screen, "screen_lost"),
                           std::pair(Medium::Sound, "sound_lost")};

bool has_lost(const OwnMedia& own) {
    return std::ranges::any_of(media,
                               [&](const auto& medium) { return own.why_lost(medium.first).has_value(); });
}

/// Switches off a camera that was unplugged, or a shared window that was closed.
awaitable<void> give_up_lost(std::shared_ptr<MessengerState> state, std::string call,
                             std::shared_ptr<OwnMedia> own) {
    for (const auto& [medium, word] : media) {
        const auto why = own->why_lost(medium);
        if (!why)
            continue;
        co_await own->stop(medium);
        log::warn("velmo_messenger::calls", "call: {}: {}", word, *why);
        tell_changed(*state, own, medium);
        state->emit(events::CallNotice{{word, {}}, call});
    }
}

} // namespace

void take_report(MessengerState& state, std::uint64_t serial, rtc::CallReport report) {
    if (auto* verified = std::get_if<report::PeerVerified>(&report)) {
        meet(state, serial, *verified);
        // People bear the name by which the user knows them, whatever they say here.
        auto known = state.store->read(
            [&](sqlite::Connection& db) { return names::display_name(db, verified->account); });
        if (known && !known->empty())
            verified->name = std::move(*known);
    }
    std::optional<Reader> reader;
    std::shared_ptr<OwnMedia> own;
    std::string id;
    state.calls->with([&](Table& table) {
        auto* call = table.current.get();
        if (!call || call->serial != serial)
            return;
        reader.emplace(*call);
        std::visit([&](auto& content) { reader->on(content); }, report);
        if (reader->is_time_to_check)
            own = call->media;
        id = call->shown.id;
    });
    if (!reader)
        return;
    for (auto& event : reader->events)
        state.emit(std::move(event));
    if (own && has_lost(*own))
        asio::co_spawn(state.calls->turns, give_up_lost(state.shared_from_this(), id, own), log_failure);
    if (reader->arrived)
        save_if_wanted(state, serial, *reader->arrived);
    if (reader->ending)
        end(state, std::move(*reader->ending), serial);
    else if (reader->may_be_alone)
        wait_alone(state, serial);
    else if (reader->awaits_others)
        wait_for_others(state, serial);
}

} // namespace velmo::calls
