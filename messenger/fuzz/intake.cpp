#include "core/ids.h"
#include "core/text.h"
#include "core/verify.h"
#include "messenger/engine/state.h"
#include "messenger/intake/message_intake.h"
#include "messenger/tests/user.h"
#include "store/rows.h"

#include <algorithm>

/// A contact, a member of a group, somebody who was asked and a stranger send whatever they like. None of it
/// may fail, or change what isn't theirs.
namespace velmo {
namespace {

constexpr std::string_view senders[] = {"contact", "member", "asked", "stranger"};
constexpr std::string_view group = "g:club";

/// Takes decisions as the input says; all the same once it has ended.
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

Envelope envelope_from(Choices& choices, const std::vector<std::string>& conversations) {
    static constexpr std::int64_t times[] = {
        0, 1, INT64_MAX, INT64_MIN, 1'700'000'000'000, 4'000'000'000'000};
    static const std::vector<std::string> states{"delivered", "read", "online", "dnd", "ask", "added", ""};
    const auto id = [&] { return choices.id(); };
    const auto text = [&] { return choices.text(); };
    const auto yes = [&] { return choices.yes(); };
    Envelope envelope;
    envelope.type = static_cast<EnvelopeType>(choices.byte() % envelope_type_tags.size());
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
    return envelope;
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
            while (choices.left()) {
                Aftermath after;
                VERIFY(take_in(state(), db, arrival_from(choices), after));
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
            INSERT INTO conversation(id, kind, createdAt) VALUES ('g:club', 'group', 1);
            INSERT INTO member(conv, account, ik)
                VALUES ('g:club', 'contact', zeroblob(32)), ('g:club', 'member', zeroblob(32));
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
            arrival.envelope = envelope_from(choices, m_conversations);
        return arrival;
    }

    void check(sqlite::Connection& db) {
        auto finds = [&](std::string_view sql, auto... values) {
            return db.one<bool>(sql, values...).value();
        };
        VERIFY(finds(
            "SELECT EXISTS (SELECT 1 FROM message WHERE id = 'mine' AND text = 'mine' AND author = '')"));
        VERIFY(!finds("SELECT EXISTS (SELECT 1 FROM message WHERE author IN ('stranger', 'asked') "
                      "AND conv LIKE 'g:%')"));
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
