#include "messenger/samples/sample_group.h"

#include "core/envelope.h"
#include "core/group_record.h"
#include "core/ids.h"
#include "messenger/engine/own_identity.h"
#include "messenger/polls/votes.h"
#include "messenger/records/conversations.h"
#include "messenger/records/message_rows.h"
#include "messenger/samples/writer.h"
#include "store/store.h"

#include <ranges>
#include <vector>

namespace velmo::samples {
namespace {

constexpr int messages_at_once = 200; ///< in one transaction
constexpr int messages_a_poll = 50;
constexpr std::int64_t between_messages = 60'000;

class Talk {
public:
    Talk(const Identity& own, GroupSize size) : m_own(own.account()), m_size(size), m_people{own} {
        for (int number = 0; number + 1 < size.people; ++number)
            m_people.push_back(contact(number));
    }

    const std::string& group() const { return m_group; }
    bool done() const { return m_written == m_size.messages; }

    sqlite::Result<void> begin(sqlite::Connection& db) {
        auto group = ConversationRow::make(m_group, ChatKind::Group, std::nullopt, m_time);
        group.title = "Everybody";
        group.my_role = GroupRole::Owner;
        group.joined_at = group.roster_ts = m_time;
        group.hist_done = true;
        TRY(group.insert(db));
        for (const auto& person : m_people | std::views::drop(1)) {
            const auto& key = person.x25519_public();
            const MemberRow member{.conv = m_group,
                                   .account = person.account(),
                                   .ik = {key.begin(), key.end()},
                                   .added_at = m_time};
            TRY(member.insert(db));
        }
        return {};
    }

    sqlite::Result<void> write_some(sqlite::Connection& db) {
        for (int count = 0; count < messages_at_once && !done(); ++count) {
            TRY(write_message(db));
            if (std::int64_t{++m_written} * m_size.changes / m_size.messages > m_changes)
                TRY(change_something(db));
        }
        return {};
    }

    sqlite::Result<void> finish(sqlite::Connection& db) {
        TRY(db.run("UPDATE conversation SET lastTs = ? WHERE id = ?", m_time, m_group));
        return conversations::update_preview(db, m_group);
    }

private:
    GroupRecord record(const Identity& author, EnvelopeType type) {
        GroupRecord record;
        record.conv = m_group;
        record.id = new_message_id();
        record.ts = m_time += between_messages;
        record.author = author.account();
        record.type = tag_of(type);
        return record;
    }
    static SignedBytes sign(const GroupRecord& record, const Identity& author) {
        const auto bytes = record.sign(author);
        return {.rec = {bytes.text.begin(), bytes.text.end()},
                .sig = {bytes.signature.begin(), bytes.signature.end()},
                .spk = {bytes.public_key.begin(), bytes.public_key.end()}};
    }
    AccountId stored(const GroupRecord& record) const {
        return record.author == m_own ? AccountId() : record.author;
    }
    const Identity& somebody() { return m_people[m_writer.below(static_cast<int>(m_people.size()))]; }

    sqlite::Result<void> write_message(sqlite::Connection& db) {
        const auto& author = somebody();
        auto text = record(author, EnvelopeType::Text);
        text.text = m_writer.message();
        if (m_written % messages_a_poll == 0)
            text.poll = PollSpec{.q = *text.text, .opts = {"Yes", "No", "Perhaps"}, .multi = {}};
        const bool is_own = stored(text).empty();
        MessageRow message{.id = text.id,
                           .conv = m_group,
                           .author = stored(text),
                           .ts = text.ts,
                           .type = text.poll ? MessageKind::Poll : MessageKind::Text,
                           .text = text.text,
                           .status = is_own ? MessageStatus::Read : MessageStatus::Seen};
        message.keep(sign(text, author));
        TRY(message.insert(db));
        if (text.poll) {
            TRY(messages::store_poll(db, message, *text.poll, text.author));
            m_poll = text.id;
        }
        for (const auto& reader : m_people | std::views::drop(is_own ? 1 : m_people.size())) {
            const ReceiptRow receipt{.msg = text.id,
                                     .account = reader.account(),
                                     .state = MessageStatus::Read,
                                     .ts = text.ts + 5000};
            TRY(receipt.insert(db));
        }
        m_last = {&author, text.id};
        return {};
    }

    /// Votes, interrupted by an occasional edit or deletion.
    sqlite::Result<void> change_something(sqlite::Connection& db) {
        const auto what = ++m_changes % 4;
        if (what > 1) {
            const auto& voter = somebody();
            auto vote = record(voter, EnvelopeType::Vote);
            vote.target = m_poll;
            vote.choices = {m_writer.below(3)};
            TRY(polls::vote(db, {.id = vote.id,
                                 .ts = vote.ts,
                                 .poll = m_poll,
                                 .conversation = m_group,
                                 .voter = stored(vote),
                                 .choices = *vote.choices,
                                 .record = sign(vote, voter)}));
            return {};
        }
        const auto& [author, message] = m_last;
        auto change = record(*author, what == 0 ? EnvelopeType::Edit : EnvelopeType::Delete);
        if (what == 0) {
            change.target = message;
            change.text = m_writer.message();
            TRY(edits::apply(db, {.id = change.id,
                                  .ts = change.ts,
                                  .message = message,
                                  .conversation = m_group,
                                  .author = stored(change),
                                  .sender = change.author,
                                  .text = *change.text,
                                  .mentions = {},
                                  .record = sign(change, *author)}));
            return {};
        }
        change.ids = {message};
        TRY(messages::take_back(db, {.messages = *change.ids,
                                     .ts = change.ts,
                                     .account = change.author,
                                     .author = stored(change),
                                     .conversation = m_group,
                                     .record = sign(change, *author)}));
        return {};
    }

    const std::string m_group = "g:" + new_message_id();
    AccountId m_own;
    GroupSize m_size;
    std::vector<Identity> m_people; ///< the user comes first
    Writer m_writer{2};
    std::int64_t m_time = now_ms() - between_messages * (m_size.messages + m_size.changes + 1);
    std::string m_poll;
    std::pair<const Identity*, std::string> m_last;
    int m_written = 0;
    int m_changes = 0;
};

} // namespace

Result<std::string> add_group(Store& store, GroupSize size) {
    Talk talk(TRY(open_identity(store)), size);
    TRY(store.write([&](sqlite::Connection& db) { return talk.begin(db); }));
    while (!talk.done())
        TRY(store.write([&](sqlite::Connection& db) { return talk.write_some(db); }));
    TRY(store.write([&](sqlite::Connection& db) { return talk.finish(db); }));
    return talk.group();
}

} // namespace velmo::samples
