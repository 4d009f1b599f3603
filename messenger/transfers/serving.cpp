#include "messenger/transfers/serving.h"

#include "core/envelope.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/routes.h"
#include "messenger/transfers/transfers.h"
#include "rtc/transfer.h"
#include "store/blocks.h"

#include <algorithm>

namespace velmo::serving {
namespace {

/// How many files and sticker sets one person may fetch at once.
constexpr int most_for_one = 6;
constexpr std::chrono::milliseconds between_events{100};
constexpr double nearly_all = 0.99;

/// Whether the file in the folder is still the same, since the user may have changed it.
awaitable<bool> is_intact(std::shared_ptr<MessengerState> state, FileRow file) {
    const auto source = content::Source::find(file);
    if (!source || source->saved_copy().empty())
        co_return source.has_value();
    auto& copies = state->transfers.saved_copies;
    if (const auto known = copies.known(source->saved_copy()))
        co_return *known == file.sha256;
    const auto stamp = copies.stamp_of(source->saved_copy());
    const auto digest = co_await content::digest(state, *source);
    if (digest)
        copies.add(source->saved_copy(), stamp, *digest);
    co_return digest == file.sha256;
}

/// Reads the requested blocks and reports the progress.
class Served final : public rtc::BlockSource {
public:
    Served(std::shared_ptr<MessengerState> state, const SentFile& sent, content::Source source,
           AccountId recipient, std::int64_t stored)
        : m_state(std::move(state)), m_file(sent.file.id), m_conversation(sent.message.conv),
          m_all(blocks::count_for(sent.file.size)), m_source(std::move(source)),
          m_recipient(std::move(recipient)), m_given(std::clamp<std::int64_t>(stored, 0, m_all)) {}

    awaitable<std::optional<Bytes>> read(std::uint32_t index) override {
        if (std::cmp_greater_equal(index, m_all))
            co_return std::nullopt;
        auto block = co_await on(m_state->workers, [&] { return m_source.read(*m_state, index); });
        if (!block)
            co_return std::nullopt;
        tell(static_cast<double>(++m_given) / static_cast<double>(m_all));
        co_return std::move(*block);
    }

private:
    void tell(double fraction) {
        fraction = std::min(fraction, nearly_all);
        m_state->transfers.set_recipient_progress(m_file, m_recipient, fraction);
        const auto now = std::chrono::steady_clock::now();
        if (now < m_next_event)
            return;
        m_next_event = now + between_events;
        m_state->emit(events::RecipientProgress{m_conversation, m_file, m_recipient, fraction, false});
    }

    const std::shared_ptr<MessengerState> m_state;
    const std::string m_file;
    const std::string m_conversation;
    const std::int64_t m_all;
    const content::Source m_source;
    const AccountId m_recipient;
    std::int64_t m_given;
    std::chrono::steady_clock::time_point m_next_event{};
};

awaitable<void> answer(std::shared_ptr<MessengerState> state, SentFile sent, AccountId account,
                       std::string conversation) {
    // Somebody who lacks hundreds of files asks for all of them, and each may have to be read.
    const auto turn = co_await state->transfers.questions.lock();
    if (!co_await is_intact(state, sent.file))
        co_return;
    auto answer = state->envelope(EnvelopeType::FileHave);
    answer.conv = std::move(conversation);
    answer.target = sent_id(*state, sent.file.id);
    send_now(*state, account, answer);
}

awaitable<void> give(std::shared_ptr<MessengerState> state, SentFile sent, AccountId account, Room room,
                     std::int64_t stored) {
    const auto guest = admit(*state, account, room);
    if (!guest || !co_await is_intact(state, sent.file))
        co_return;
    const auto awake = state->transfers.stay_awake();
    const auto source = content::Source::find(sent.file);
    if (source)
        co_await rtc::serve_blocks({.server = state->server, .room = std::move(room)},
                                   sent_id(*state, sent.file.id),
                                   std::make_shared<Served>(state, sent, *source, account, stored));
}

} // namespace

sqlite::Result<std::optional<SentFile>> find(sqlite::Connection& db, std::string_view file,
                                             const AccountId& account) {
    auto sent = TRY(file_rows::with_message(db, file));
    if (!sent || !TRY(is_recipient(db, sent->message.conv, account)))
        return std::nullopt;
    const auto chat = TRY(ConversationRow::get(db, sent->message.conv));
    if (chat->kind == ChatKind::Group && !chat->history) {
        const auto since = TRY(db.first<std::optional<std::int64_t>>(
            "SELECT addedAt FROM member WHERE conv = ? AND account = ?", chat->id, account));
        if (since && *since && sent->message.ts < **since)
            return std::nullopt;
    }
    return content::Source::find(sent->file) ? std::move(sent) : std::nullopt;
}

std::optional<Guest> admit(MessengerState& state, const AccountId& account, const Room& room) {
    auto visit = state.transfers.claim(fmt::format("{} in {}", account, room.id));
    for (int number = 1; visit && number <= most_for_one; ++number)
        if (auto place = state.transfers.claim(fmt::format("{} fetches {}", account, number)))
            return Guest{.room = std::move(*visit), .place = std::move(*place)};
    return std::nullopt;
}

void offer(MessengerState& state, SentFile sent, const AccountId& account, const std::string& conversation) {
    state.transfers.tasks.spawn(answer(state.shared_from_this(), std::move(sent), account, conversation));
}

void serve(MessengerState& state, SentFile sent, const AccountId& account, Room room, std::int64_t stored) {
    state.transfers.tasks.spawn(
        give(state.shared_from_this(), std::move(sent), account, std::move(room), stored));
}

} // namespace velmo::serving
