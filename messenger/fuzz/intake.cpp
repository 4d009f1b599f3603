#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "core/room.h"
#include "core/text.h"
#include "core/verify.h"
#include "messenger/engine/state.h"
#include "messenger/groups/history_apply.h"
#include "messenger/intake/message_intake.h"
#include "messenger/tests/user.h"
#include "store/rows.h"

#include <algorithm>

/// An admin and a member of the user's group, a person to whom the user sent a request, and a stranger send
/// arbitrary envelopes, and pages of the group's history contain arbitrary records signed by the first two.
/// None of it may cause an error or change anything that they have no right to change.
namespace velmo {
namespace {

constexpr std::string_view senders[] = {"contact", "member", "asked", "stranger"}; ///< the first is an admin
constexpr std::string_view group = "g:club";

/// Makes decisions based on the fuzzer's input; always the same one once that has ended.
class Choices {
public:
    explicit Choices(ByteView input) : m_rest(input) {}

    bool left() const { return !m_rest.empty(); }
    std::uint8_t byte() {
        if (m_rest.empty())
            return 0;
        const auto first = m_rest.front();
        m_rest = m_rest.subspan(1);
        return first;
    }
    bool yes() { return byte() % 2 == 1; }
    template <class Options> auto one_of(const Options& options) {
        return options[byte() % std::size(options)];
    }
    std::string text() {
        const auto length = std::min<std::size_t>(byte(), m_rest.size());
        const std::string text(text_of(m_rest.first(length)));
        m_rest = m_rest.subspan(length);
        return text::is_valid_utf8(text) ? text : "";
    }
    std::string id() {
        static const std::vector<std::string> ids{"mine",  "contact's", "member's", "new",
                                                  "newer", "",          "g:club"};
        return yes() ? one_of(ids) : text();
    }
    template <class Make> auto maybe(Make make) { return yes() ? std::optional(make()) : std::nullopt; }
    template <class Make> auto some(Make make) {
        std::vector<decltype(make())> list;
        while (left() && yes())
            list.push_back(make());
        return list;
    }

private:
    ByteView m_rest;
};

const std::string key = b64url(Bytes(32)); ///< the same for everybody

std::vector<Member> members_from(Choices& choices, const AccountId& own) {
    const std::vector<std::string> accounts{own, "contact", "member", "asked", "stranger", "another"};
    static const std::vector<std::string> roles{"owner", "admin", "none"};
    return choices.some([&] {
        return Member{.account = choices.one_of(accounts),
                      .ik = choices.yes() ? key : choices.text(),
                      .name = choices.maybe([&] { return choices.text(); }),
                      .role = choices.maybe([&] { return choices.one_of(roles); }),
                      .added_at = choices.maybe([&] { return std::int64_t{choices.byte()}; })};
    });
}

Envelope envelope_from(Choices& choices, const std::vector<std::string>& conversations,
                       const AccountId& own) {
    static constexpr std::int64_t times[] = {
        0, 1, INT64_MAX, INT64_MIN, 1'700'000'000'000, 4'000'000'000'000};
    static const std::vector<std::string> states{"delivered", "read",  "online", "dnd",
                                                 "ask",       "added", "leave",  "in"};
    const auto id = [&] { return choices.id(); };
    const auto text = [&] { return choices.text(); };
    const auto yes = [&] { return choices.yes(); };
    Envelope envelope;
    envelope.type = static_cast<EnvelopeType>(choices.byte() % envelope_types);
    envelope.id = id();
    envelope.ts = choices.one_of(times);
    envelope.conv = choices.maybe([&] { return choices.one_of(conversations); });
    envelope.text = choices.maybe(text);
    envelope.target = choices.maybe(id);
    envelope.state = choices.maybe([&] { return choices.one_of(states); });
    envelope.ids = choices.maybe([&] { return choices.some(id); });
    envelope.name = choices.maybe(text);
    envelope.emoji = choices.maybe(text);
    envelope.on = choices.maybe(yes);
    envelope.reply = choices.maybe(id);
    envelope.mentions = choices.maybe([&] { return choices.some(id); });
    envelope.everyone = choices.maybe(yes);
    envelope.poll =
        choices.maybe([&] { return PollSpec{choices.text(), choices.some(text), choices.maybe(yes)}; });
    envelope.choices =
        choices.maybe([&] { return choices.some([&] { return std::int64_t{choices.byte()}; }); });
    envelope.members = choices.maybe([&] { return members_from(choices, own); });
    envelope.title = choices.maybe(text);
    envelope.timer = choices.maybe([&] { return choices.one_of(times); });
    envelope.history = choices.maybe(yes);
    envelope.photo_id = choices.maybe(id);
    envelope.photo = choices.maybe(text);
    envelope.cursor = choices.maybe(text);
    static const std::vector<std::string> rooms{Room::from_secret(Secret<16>()).link(), "/r/x#y"};
    envelope.room = choices.maybe([&] { return choices.one_of(rooms); });
    return envelope;
}

/// A page whose signatures all count as valid.
std::vector<groups::HistoryRecord> page_from(Choices& choices, const AccountId& own) {
    return choices.some([&] {
        const auto envelope = envelope_from(choices, {std::string(group)}, own);
        GroupRecord record;
        record.conv = group;
        record.id = envelope.id;
        record.ts = envelope.ts;
        record.author = choices.yes() ? "contact" : "member";
        record.type = tag_of(envelope.type);
        record.text = envelope.text;
        record.reply = envelope.reply;
        record.mentions = envelope.mentions;
        record.everyone = envelope.everyone;
        record.poll = envelope.poll;
        record.ids = envelope.ids;
        record.target = envelope.target;
        record.choices = envelope.choices;
        return groups::HistoryRecord{.record = std::move(record), .bytes = {}};
    });
}

class Account {
public:
    Account() {
        VERIFY(state().store->write([&](sqlite::Connection& db) { return fill(db); }));
        for (const auto sender : senders)
            m_conversations.push_back(state().direct_conversation(sender));
    }

    void receive(Choices choices) {
        const auto undone = state().store->write([&](sqlite::Connection& db) -> Result<> {
            if (choices.yes()) {
                m_active.insert({"contact", "member"});
                VERIFY(groups::apply_page(db, m_user.account(), std::string(group),
                                          page_from(choices, m_user.account()),
                                          choices.maybe([&] { return choices.text(); })));
            }
            while (choices.left()) {
                Aftermath after;
                const auto arrival = arrival_from(choices);
                VERIFY(take_in(state(), db, arrival, after));
                after.run(state());
            }
            check(db);
            return std::unexpected(MessengerError::Stopped);
        });
        VERIFY(undone.error() == MessengerError::Stopped);
    }

private:
    MessengerState& state() { return m_user->state(); }

    static sqlite::Result<void> fill(sqlite::Connection& db) {
        TRY(db.execute(R"(
            INSERT INTO contact(account, ik, state, addedAt)
                VALUES ('contact', zeroblob(32), 'active', 1), ('asked', zeroblob(32), 'pending', 1);
            INSERT INTO conversation(id, kind, title, createdAt, myRole) VALUES ('g:club', 'group', 'Club', 1, 'owner');
            INSERT INTO member(conv, account, ik, role)
                VALUES ('g:club', 'contact', zeroblob(32), 'admin'), ('g:club', 'member', zeroblob(32), NULL);
            INSERT INTO message(id, conv, author, ts, type, text, status) VALUES
                ('mine', 'g:club', '', 1, 'text', 'mine', 'sent'),
                ('contact''s', 'g:club', 'contact', 2, 'text', 'theirs', 'received'),
                ('member''s', 'g:club', 'member', 3, 'text', 'theirs', 'received');
        )"));
        return {};
    }

    Arrival arrival_from(Choices& choices) {
        Arrival arrival{.sender = std::string(choices.one_of(senders)),
                        .kind = choices.yes() ? "msg" : "eph"};
        m_active.insert(arrival.sender);
        if (choices.byte() != 0)
            arrival.envelope = envelope_from(choices, m_conversations, m_user.account());
        return arrival;
    }

    void check(sqlite::Connection& db) {
        auto finds = [&](std::string_view sql, auto... values) {
            return db.one<bool>(sql, values...).value();
        };
        VERIFY(finds(
            "SELECT EXISTS (SELECT 1 FROM message WHERE id = 'mine' AND text = 'mine' AND author = '')"));
        VERIFY(finds("SELECT myRole = 'owner' AND NOT \"left\" FROM conversation WHERE id = 'g:club'"));
        if (!m_active.contains("contact")) { // who may add people and rename the group
            VERIFY(finds("SELECT title = 'Club' FROM conversation WHERE id = 'g:club'"));
            VERIFY(!finds("SELECT EXISTS (SELECT 1 FROM message WHERE author IN ('stranger', 'asked') "
                          "AND conv LIKE 'g:%')"));
        }
        VERIFY(!finds("SELECT EXISTS (SELECT 1 FROM contact WHERE account IN ('stranger', 'member'))"));
        for (const auto* owner : {"contact", "member"})
            VERIFY(m_active.contains(owner) ||
                   finds("SELECT EXISTS (SELECT 1 FROM message WHERE id = ? || '''s' AND text = 'theirs')",
                         owner));
        m_active.clear();
    }

    User m_user;
    std::vector<std::string> m_conversations{std::string(group), "g:unknown", "s:secret", ""};
    std::set<std::string> m_active; ///< who has sent something
};

} // namespace
} // namespace velmo

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static velmo::Account account;
    account.receive(velmo::Choices({data, size}));
    return 0;
}
