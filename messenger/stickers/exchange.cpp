#include "messenger/stickers/exchange.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/hash.h"
#include "core/ids.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/stickers.h"
#include "messenger/stickers/pack.h"
#include "messenger/transfers/serving.h"
#include "rtc/transfer.h"
#include "store/blocks.h"

#include <boost/asio/this_coro.hpp>

#include <algorithm>
#include <numeric>

namespace velmo {

namespace {

using namespace std::chrono_literals;

constexpr auto between_offers = 10s;
constexpr auto between_requests = between_offers + 1s;
constexpr auto offer_comes_within = 15s;
constexpr auto offer_lasts = 2min;
constexpr std::size_t most_offers = 8;
constexpr auto pack_type = "application/x-velmo-stickers";

} // namespace

bool StickerExchange::add_request(const std::string& set, Request request) {
    std::lock_guard lock(m_lock);
    auto& known = m_requests[set];
    if (known.is_arriving)
        return false;
    known = std::move(request);
    return true;
}

std::optional<StickerExchange::Request> StickerExchange::request_for(const std::string& set) const {
    std::lock_guard lock(m_lock);
    const auto found = m_requests.find(set);
    return found == m_requests.end() ? std::nullopt : std::optional(found->second);
}

std::vector<std::string> StickerExchange::missing() const {
    std::lock_guard lock(m_lock);
    std::vector<std::string> sets;
    for (const auto& [set, request] : m_requests)
        if (!request.is_arriving)
            sets.push_back(set);
    return sets;
}

void StickerExchange::mark_sent(const std::string& set, const std::vector<AccountId>& people) {
    std::lock_guard lock(m_lock);
    const auto now = Clock::now();
    std::erase_if(m_sent, [&](const auto& sent) { return now - sent.second >= between_requests; });
    m_sent[set] = now;
    if (const auto found = m_requests.find(set); found != m_requests.end()) {
        found->second.sent = now;
        found->second.people.insert(people.begin(), people.end());
    }
}

std::chrono::steady_clock::time_point StickerExchange::next_request(const std::string& set) const {
    std::lock_guard lock(m_lock);
    const auto sent = m_sent.find(set);
    return sent == m_sent.end() ? Clock::time_point() : sent->second + between_requests;
}

bool StickerExchange::accept_offer(const std::string& set, const AccountId& holder) {
    std::lock_guard lock(m_lock);
    const auto found = m_requests.find(set);
    return found != m_requests.end() && found->second.people.contains(holder) &&
           !std::exchange(found->second.is_arriving, true);
}

void StickerExchange::end_request(const std::string& set) {
    std::lock_guard lock(m_lock);
    m_requests.erase(set);
}

void StickerExchange::withdraw_request(const std::string& set) {
    std::lock_guard lock(m_lock);
    if (const auto found = m_requests.find(set); found != m_requests.end() && !found->second.is_arriving)
        m_requests.erase(found);
}

bool StickerExchange::may_offer(const std::string& set, const AccountId& asker) {
    std::lock_guard lock(m_lock);
    const auto now = Clock::now();
    std::erase_if(m_answered, [&](const auto& answered) { return now - answered.second >= between_offers; });
    return m_answered.emplace(std::pair(set, asker), now).second;
}

void StickerExchange::offer(const std::string& file, std::shared_ptr<const Bytes> pack,
                            const AccountId& account) {
    end_old_offers();
    std::lock_guard lock(m_lock);
    if (m_offers.size() == most_offers)
        m_offers.erase(m_offers.begin());
    m_offers.push_back(
        {.file = file, .account = account, .pack = std::move(pack), .until = Clock::now() + offer_lasts});
}

void StickerExchange::end_old_offers() {
    std::lock_guard lock(m_lock);
    std::erase_if(m_offers, [now = Clock::now()](const Offer& offer) { return offer.until <= now; });
}

std::shared_ptr<const Bytes> StickerExchange::pack_for(const AccountId& account,
                                                       std::string_view file) const {
    return find_pack([&](const Offer& offer) { return offer.account == account && offer.file == file; });
}

std::shared_ptr<const Bytes> StickerExchange::pack_of(std::string_view file) const {
    return find_pack([&](const Offer& offer) { return offer.file == file; });
}

std::shared_ptr<const Bytes> StickerExchange::find_pack(const std::function<bool(const Offer&)>& fits) const {
    std::lock_guard lock(m_lock);
    const auto found = std::ranges::find_if(
        m_offers, [&](const Offer& offer) { return fits(offer) && offer.until >= Clock::now(); });
    return found == m_offers.end() ? nullptr : found->pack;
}

namespace stickers {
namespace {

using State = events::StickerFetch::State;

awaitable<void> give_up_waiting(std::shared_ptr<MessengerState> state, std::string set,
                                std::chrono::steady_clock::time_point sent) {
    asio::steady_timer timer(co_await asio::this_coro::executor, offer_comes_within);
    co_await timer.async_wait(use_awaitable);
    const auto request = state->sticker_exchange.request_for(set);
    if (request && !request->is_arriving && request->sent == sent)
        state->emit(events::StickerFetch{set, State::NoAnswer, 0});
}

std::vector<AccountId> who_may_have_it(MessengerState& state, const StickerExchange::Request& request) {
    std::vector<AccountId> people{request.author};
    if (conversation_kind(request.conversation) == ChatKind::Group) {
        const auto members = state.store->read([&](sqlite::Connection& db) {
            return db.all<std::string>("SELECT account FROM member WHERE conv = ? AND account <> ?",
                                       request.conversation, request.author);
        });
        if (members)
            people.insert(people.end(), members->begin(), members->end());
    }
    std::erase_if(people, [&](const AccountId& account) {
        return account.empty() || account == state.account() || !state.presence.is_online(account);
    });
    return people;
}

/// What a set's pack contains, apart from the pictures themselves.
struct Contents {
    std::string title;
    std::vector<std::tuple<std::string, std::optional<std::string>, std::int64_t>>
        stickers; ///< sha, emoji, size
};

std::optional<Contents> contents_of(MessengerState& state, const std::string& id) {
    return state.store
        ->read_aside([&](sqlite::Connection& db) -> sqlite::Result<std::optional<Contents>> {
            const auto set = TRY(find(db, id));
            if (!set || set->count == 0)
                return std::nullopt;
            return Contents{
                .title = set->title,
                .stickers = TRY((db.all<std::tuple<std::string, std::optional<std::string>, std::int64_t>>(
                    "SELECT sha, emoji, length(data) FROM stickerOfSet WHERE \"set\" = ? ORDER BY position",
                    id)))};
        })
        .value_or(std::nullopt);
}

/// Stays the same as long as the set doesn't change.
std::string file_name_of(const std::string& id, const Contents& contents) {
    auto all = id;
    for (const auto& [sha, emoji, size] : contents.stickers)
        all += '|' + sha + emoji.value_or("");
    return "stk" + b64url(sha256(bytes_of(all + '|' + contents.title))).substr(0, 24);
}

/// Reads one picture at a time, up to the size of a pack, so that others can read in between.
Bytes pack_set(MessengerState& state, const std::string& id, const Contents& contents) {
    Pack pack{.id = id, .title = contents.title, .stickers = {}};
    std::vector<Bytes> pictures;
    std::size_t length = 0;
    for (const auto& [sha, emoji, size] : contents.stickers) {
        length += static_cast<std::size_t>(size);
        if (length > largest_pack)
            break;
        auto found = state.store->read_aside([&](sqlite::Connection& db) { return picture(db, sha, id); });
        if (found && *found)
            pack.stickers.push_back({.picture = pictures.emplace_back(std::move(**found)), .emoji = emoji});
    }
    return write_pack(pack);
}

/// Lets somebody fetch a set. It is packed only if it isn't already being offered to others.
std::optional<FileRef> offer_pack(MessengerState& state, const std::string& id, const AccountId& asker) {
    const auto contents = contents_of(state, id);
    if (!contents)
        return std::nullopt;
    FileRef file;
    file.id = file_name_of(id, *contents);
    auto& exchange = state.sticker_exchange;
    auto pack = exchange.pack_of(file.id);
    if (!pack)
        pack = std::make_shared<const Bytes>(pack_set(state, id, *contents));
    exchange.offer(file.id, pack, asker);
    file.name = contents->title + ".stickers";
    file.mime = pack_type;
    file.kind = "stickers";
    file.size = static_cast<std::int64_t>(pack->size());
    file.sha256 = b64url(sha256(*pack));
    file.sticker = StickerRef{.set = id, .title = contents->title, .emoji = {}};
    return file;
}

awaitable<void> offer_set(std::shared_ptr<MessengerState> state, std::string set, std::string conversation,
                          AccountId asker) {
    auto file = co_await on(state->workers, [&] { return offer_pack(*state, set, asker); });
    if (!file)
        co_return;
    auto offer = state->envelope(EnvelopeType::StickerHave);
    offer.conv = std::move(conversation);
    offer.target = set;
    offer.file = std::move(*file);
    send_now(*state, asker, offer);
    asio::steady_timer timer(co_await asio::this_coro::executor, offer_lasts);
    co_await timer.async_wait(use_awaitable);
    state->sticker_exchange.end_old_offers();
}

/// Collects a pack in memory, because it is useless until it is complete.
class PackSink final : public rtc::BlockSink {
public:
    PackSink(std::shared_ptr<MessengerState> state, std::string set, std::int64_t size)
        : m_state(std::move(state)), m_set(std::move(set)), m_pack(static_cast<std::size_t>(size)) {}

    awaitable<bool> store(std::vector<rtc::Block> arrived) override {
        for (const auto& block : arrived) {
            const auto place = std::size_t(block.index) * blocks::block_size;
            if (place > m_pack.size() || block.content.size() > m_pack.size() - place)
                co_return false;
            std::ranges::copy(block.content, m_pack.begin() + static_cast<std::ptrdiff_t>(place));
            m_stored += block.content.size();
        }
        m_state->emit(events::StickerFetch{
            m_set, State::Downloading, static_cast<double>(m_stored) / static_cast<double>(m_pack.size())});
        co_return true;
    }
    const Bytes& pack() const { return m_pack; }

private:
    const std::shared_ptr<MessengerState> m_state;
    const std::string m_set;
    Bytes m_pack;
    std::size_t m_stored = 0;
};

awaitable<bool> fetch_set(std::shared_ptr<MessengerState> state, std::string set, FileRef file,
                          AccountId holder) {
    const auto room = Room::generate(false);
    auto invitation = state->envelope(EnvelopeType::Xfer);
    if (const auto request = state->sticker_exchange.request_for(set))
        invitation.conv = request->conversation; // other groups may name another key for the holder
    invitation.target = file.id;
    invitation.have = 0;
    invitation.room = room.link();
    send_now(*state, holder, invitation);
    const auto sink = std::make_shared<PackSink>(state, set, file.size);
    std::vector<std::uint32_t> all(static_cast<std::size_t>(blocks::count_for(file.size)));
    std::iota(all.begin(), all.end(), 0U);
    if (!co_await rtc::fetch_blocks({.server = state->server, .room = room},
                                    {.file = file.id, .size = file.size, .missing = std::move(all)}, sink))
        co_return false;
    co_return co_await on(state->workers, [&] {
        auto pack = b64url(sha256(sink->pack())) == file.sha256 ? read_pack(sink->pack()) : std::nullopt;
        return pack && pack->id == set &&
               store(*state, set, pack->title, pack->stickers, Origin::Peer).has_value();
    });
}

awaitable<void> fetch_and_tell(std::shared_ptr<MessengerState> state, std::string set, FileRef file,
                               AccountId holder) {
    const bool stored = co_await fetch_set(state, set, std::move(file), std::move(holder));
    state->sticker_exchange.end_request(set);
    state->emit(events::StickerFetch{set, stored ? State::Stored : State::Failed, stored ? 1.0 : 0.0});
}

class PackSource final : public rtc::BlockSource {
public:
    explicit PackSource(std::shared_ptr<const Bytes> pack) : m_pack(std::move(pack)) {}

    awaitable<std::optional<Bytes>> read(std::uint32_t index) override {
        const auto place = std::size_t(index) * blocks::block_size;
        if (place >= m_pack->size())
            co_return std::nullopt;
        const auto block = ByteView(*m_pack).subspan(place);
        const auto part = block.first(std::min<std::size_t>(block.size(), blocks::block_size));
        co_return Bytes(part.begin(), part.end());
    }

private:
    const std::shared_ptr<const Bytes> m_pack;
};

awaitable<void> give(std::shared_ptr<MessengerState> state, std::shared_ptr<const Bytes> pack,
                     std::string file, AccountId account, Room room) {
    if (const auto guest = serving::admit(*state, account, room))
        co_await rtc::serve_blocks({.server = state->server, .room = std::move(room)}, std::move(file),
                                   std::make_shared<PackSource>(std::move(pack)));
}

struct Seen {
    std::string set;
    StickerExchange::Request request;
};
/// The set that a received sticker belongs to.
Result<Seen> set_of_message(MessengerState& state, const std::string& id) {
    return state.store->read([&](sqlite::Connection& db) -> Result<Seen> {
        const auto message = TRY(MessageRow::get(db, id));
        const auto file =
            message && message->file_id ? TRY(FileRow::get(db, *message->file_id)) : std::nullopt;
        if (!file)
            return std::unexpected(MessengerError::UnknownMessage);
        if (file->kind != FileKind::Sticker || !file->sticker_set || !sticker_set_id_ok(*file->sticker_set))
            return std::unexpected(MessengerError::NotHere);
        return Seen{.set = *file->sticker_set,
                    .request = {.conversation = message->conv, .author = message->author}};
    });
}

awaitable<void> send_request_at(std::shared_ptr<MessengerState> state, std::string set,
                                std::chrono::steady_clock::time_point time) {
    asio::steady_timer timer(co_await asio::this_coro::executor, time);
    co_await timer.async_wait(use_awaitable);
    const auto request = state->sticker_exchange.request_for(set);
    if (request && !request->is_arriving)
        send_request(*state, set);
}

Result<std::string> request(MessengerState& state, const std::string& message) {
    auto seen = TRY(set_of_message(state, message));
    if (!state.sticker_exchange.add_request(seen.set, std::move(seen.request)))
        return seen.set;
    const auto time = state.sticker_exchange.next_request(seen.set);
    if (time <= std::chrono::steady_clock::now())
        send_request(state, seen.set);
    else
        state.spawn(send_request_at(state.shared_from_this(), seen.set, time));
    return seen.set;
}

Result<> give_up(MessengerState& state, const std::string& set) {
    state.sticker_exchange.withdraw_request(set);
    return {};
}

} // namespace

void send_request(MessengerState& state, const std::string& set, const std::optional<AccountId>& account) {
    const auto request = state.sticker_exchange.request_for(set);
    if (!request)
        return;
    auto people = who_may_have_it(state, *request);
    if (account)
        std::erase_if(people, [&](const AccountId& other) { return other != *account; });
    if (people.empty()) {
        if (!account)
            state.emit(events::StickerFetch{set, State::NoAnswer, 0});
        return;
    }
    state.sticker_exchange.mark_sent(set, people);
    auto message = state.envelope(EnvelopeType::StickerAsk);
    message.conv = request->conversation;
    message.target = set;
    for (const auto& person : people)
        send_now(state, person, message);
    state.emit(events::StickerFetch{set, State::Asked, 0});
    if (const auto known = state.sticker_exchange.request_for(set))
        state.spawn(give_up_waiting(state.shared_from_this(), set, known->sent));
}

void send_requests(MessengerState& state, const AccountId& account) {
    for (const auto& set : state.sticker_exchange.missing())
        send_request(state, set, account);
}

void offer(MessengerState& state, const std::string& set, const std::string& conversation,
           const AccountId& asker) {
    if (state.sticker_exchange.may_offer(set, asker))
        state.spawn(offer_set(state.shared_from_this(), set, conversation, asker));
}

void fetch(MessengerState& state, const std::string& set, const FileRef& file, const AccountId& holder) {
    if (!state.sticker_exchange.accept_offer(set, holder))
        return;
    state.emit(events::StickerFetch{set, State::Downloading, 0});
    state.spawn(fetch_and_tell(state.shared_from_this(), set, file, holder));
}

void serve(MessengerState& state, std::shared_ptr<const Bytes> pack, const std::string& file,
           const AccountId& account, Room room) {
    state.spawn(give(state.shared_from_this(), std::move(pack), file, account, std::move(room)));
}

} // namespace stickers

Operation<std::string> operations::request_sticker_set(Messenger& messenger, std::string message) {
    return at_once(messenger.state(), stickers::request, std::move(message));
}
Operation<> operations::give_up_sticker_set(Messenger& messenger, std::string set) {
    return at_once(messenger.state(), stickers::give_up, std::move(set));
}

} // namespace velmo
