#include "messenger/samples/sample_account.h"

#include "core/base64url.h"
#include "core/ids.h"
#include "messenger/engine/own_identity.h"
#include "messenger/records/conversations.h"
#include "messenger/samples/writer.h"
#include "store/store.h"

#include <algorithm>
#include <chrono>
#include <vector>

namespace velmo::samples {
namespace {

using namespace std::chrono_literals;

constexpr auto account_age = std::chrono::milliseconds(24h * 730);
/// How long before now the last conversation took place.
constexpr auto last_talk = std::chrono::milliseconds(2h);
constexpr int messages_at_once = 1000; ///< in one transaction

struct Chat {
    AccountId peer;
    std::string id;
    std::int64_t last_ts = 0;
    std::vector<std::string> messages{};
};

/// People talk for a while, then somebody else does.
class History {
public:
    History(const AccountId& own, AccountSize size) : m_size(size) {
        std::vector<double> frequencies;
        for (int number = 0; number < size.chats; ++number) {
            const auto peer = contact(number).account();
            m_chats.push_back({.peer = peer, .id = direct_conversation_id(own, peer)});
            frequencies.push_back(1.0 / (number + 3));
        }
        m_choose_chat = std::discrete_distribution<std::size_t>(frequencies.begin(), frequencies.end());
    }

    sqlite::Result<void> introduce_people(sqlite::Connection& db) {
        TRY(Store::set_meta(db, "name", bytes_of("Robin Sample")));
        int number = 0;
        for (const auto& chat : m_chats) {
            const auto& key = contact(number++).x25519_public();
            ContactRow person{.account = chat.peer,
                              .ik = {key.begin(), key.end()},
                              .name = m_writer.full_name(),
                              .state = ContactState::Active,
                              .added_at = m_start};
            if (m_writer.now_and_then(10))
                person.alias = m_writer.full_name();
            TRY(person.insert(db));
            TRY(ConversationRow::make(chat.id, ChatKind::Direct, chat.peer, m_start).insert(db));
        }
        return {};
    }

    bool done() const { return m_written == m_size.messages; }

    sqlite::Result<void> write_some(sqlite::Connection& db) {
        for (int count = 0; count < messages_at_once && !done(); ++count)
            TRY(write_message(db));
        return {};
    }

    /// In every sixth chat, the last messages are unread.
    sqlite::Result<void> finish(sqlite::Connection& db) {
        for (const auto& chat : m_chats) {
            std::int64_t unread = 0;
            if (m_writer.now_and_then(16))
                unread = TRY(db.run("UPDATE message SET status = 'received' WHERE conv = ?1 AND author != '' "
                                    "AND ts > (SELECT coalesce(max(ts), 0) FROM message "
                                    "WHERE conv = ?1 AND author = '')",
                                    chat.id));
            TRY(db.run("UPDATE conversation SET lastTs = max(createdAt, ?), unread = ? WHERE id = ?",
                       chat.last_ts, unread, chat.id));
            TRY(conversations::update_preview(db, chat.id));
        }
        return {};
    }

private:
    sqlite::Result<void> write_message(sqlite::Connection& db) {
        if (!m_chat || m_writer.now_and_then(8))
            m_chat = &m_chats[m_choose_chat(m_writer.random())];
        m_own_turn ^= m_writer.now_and_then(60);

        // The conversations are spread evenly over the years, and each lasts a few minutes.
        const auto due = m_start + (account_age - last_talk).count() * m_written / m_size.messages;
        m_chat->last_ts = std::max(due, m_chat->last_ts) + 1000LL * (1 + m_writer.below(60));
        MessageRow message{.id = b64url(random_id()),
                           .conv = m_chat->id,
                           .author = m_own_turn ? AccountId() : m_chat->peer,
                           .ts = m_chat->last_ts,
                           .type = MessageKind::Text,
                           .text = m_writer.message(),
                           .status = m_own_turn ? MessageStatus::Read : MessageStatus::Seen};
        if (m_writer.now_and_then(6) && !m_chat->messages.empty())
            message.reply_to = m_chat->messages.back();
        if (m_writer.now_and_then(2))
            message.edited_at = message.ts + 30'000;
        TRY(message.insert(db));
        TRY(answer_silently(db, message));
        m_chat->messages.push_back(std::move(message.id));
        ++m_written;
        return {};
    }

    /// Reactions and receipts for a message.
    sqlite::Result<void> answer_silently(sqlite::Connection& db, const MessageRow& message) {
        const ReceiptRow receipt{.msg = message.id,
                                 .account = m_chat->peer,
                                 .state = MessageStatus::Read,
                                 .ts = message.ts + 5000};
        if (m_own_turn)
            TRY(receipt.insert(db));
        const ReactionRow reaction{.msg = message.id,
                                   .author = m_own_turn ? m_chat->peer : AccountId(),
                                   .emoji = std::string(m_writer.emoji())};
        if (m_writer.now_and_then(6))
            TRY(reaction.insert(db));
        return {};
    }

    ByteArray<12> random_id() {
        ByteArray<12> id;
        std::ranges::generate(id, [&] { return static_cast<std::uint8_t>(m_writer.below(256)); });
        return id;
    }

    AccountSize m_size;
    Writer m_writer{1};
    std::int64_t m_start = now_ms() - account_age.count();
    std::vector<Chat> m_chats;
    std::discrete_distribution<std::size_t> m_choose_chat;
    Chat* m_chat = nullptr;
    bool m_own_turn = false;
    int m_written = 0;
};

} // namespace

Identity contact(int number) {
    auto key = [&](std::uint8_t purpose) {
        Secret<32> secret;
        secret.data()[0] = purpose;
        secret.data()[1] = static_cast<std::uint8_t>(number);
        secret.data()[2] = static_cast<std::uint8_t>(number >> 8);
        return secret;
    };
    return Identity::from_keys(key(1), key(2));
}

Result<> fill_account(Store& store, AccountSize size) {
    History history(TRY(open_identity(store)).account(), size);
    TRY(store.write([&](sqlite::Connection& db) { return history.introduce_people(db); }));
    while (!history.done())
        TRY(store.write([&](sqlite::Connection& db) { return history.write_some(db); }));
    TRY(store.write([&](sqlite::Connection& db) { return history.finish(db); }));
    return {};
}

} // namespace velmo::samples
