/*
 * Checks how a pad keeps the user's text in step with a server that orders everybody's edits. A
 * local edit is sent at once if none is on the way; otherwise it waits and is joined with later
 * ones until ack hands out the next. Edits from the server are transformed over what is pending,
 * and resend and load put the pending part on another revision. The first tests fix single steps.
 * The last one lets random clients and a toy server exchange frames until all queues are empty,
 * then compares their texts.
 */
#include "core/pad_state.h"

#include "core/tests/random_edits.h"

#include <deque>
#include <gmock/gmock.h>

namespace velmo {

namespace {

// In JSON a positive number keeps that many units, a negative one deletes them, and a string is
// inserted. Text that isn't a valid edit makes value() throw.
TextOp op(std::string_view json) { return TextOp::from_json(json::parse(json).value()).value(); }
std::string text_of(const TextOp& op) { return json::write(op.to_json().value()); }

/// The user edits the text, which now reads differently.
std::optional<PadState::Outgoing> type(PadState& pad, std::u16string_view text) {
    return pad.local_edit(textop::diff(pad.text(), text));
}

} // namespace

// "x" goes out first, and the two later edits wait. Ack 1 releases them as one edit, which keeps
// the "x" and adds "ab", based on revision 1.
TEST(PadState, SendsOneEditAtATime) {
    PadState pad("");
    auto first = type(pad, u"x");
    ASSERT_TRUE(first);
    EXPECT_EQ(text_of(first->op), R"(["x"])");
    EXPECT_EQ(first->base, 0u);
    EXPECT_FALSE(type(pad, u"xa"));
    EXPECT_FALSE(type(pad, u"xab"));
    // The same text again is an edit that changes nothing, and it adds nothing to what waits.
    EXPECT_FALSE(type(pad, u"xab"));

    auto second = pad.ack(1);
    ASSERT_TRUE(second);
    EXPECT_EQ(text_of(second->op), R"([1,"ab"])");
    EXPECT_EQ(second->base, 1u);
    EXPECT_TRUE(pad.has_pending());
    EXPECT_FALSE(pad.ack(2));
    EXPECT_FALSE(pad.has_pending());
}

TEST(PadState, SendsALargeEditInParts) {
    PadState pad("ab");
    // The emoji takes two units and comes right behind most_at_once others, near the place where
    // the first part has to end.
    const auto pasted = std::u16string(PadState::most_at_once, u'x') + u"\U0001F600 y";
    auto part = type(pad, u"a" + pasted); // in place of the b
    // Returns nothing to send, as the first part is still on the way. The "!" joins the rest and
    // goes out with it, which is why two revisions are enough below.
    type(pad, u"a" + pasted + u"!");
    std::u16string server_text = u"ab";
    std::uint64_t revision = 0;
    for (; part; part = pad.ack(++revision)) {
        // The 100 leave room for the numbers, quotes and brackets around the text.
        EXPECT_LE(json::write(part->op.to_json().value()).size(), PadState::most_at_once + 100);
        server_text = part->op.apply(server_text).value();
    }
    EXPECT_EQ(revision, 2u);
    EXPECT_EQ(server_text, u"a" + pasted + u"!");
    EXPECT_EQ(pad.server_text(), server_text);
}

TEST(PadState, ReplacesALongTextWithoutALongerOneOnTheWay) {
    std::u16string server_text(3 * PadState::most_at_once, u'x');
    const std::u16string other(server_text.size(), u'y');
    PadState pad(textop::utf16_to_string(server_text));
    std::uint64_t revision = 0;
    for (auto part = type(pad, other); part; part = pad.ack(++revision)) {
        server_text = part->op.apply(server_text).value();
        // Each part has to delete about as much as it inserts. If all insertions came first, the
        // text on the server would grow to twice its length in between.
        EXPECT_LE(server_text.size(), other.size());
    }
    EXPECT_EQ(server_text, other);
}

TEST(PadState, KeepsLocalTextInFront) {
    PadState pad("");
    type(pad, u"x");
    // Both inserted at position 0. The local "x" stays in front, so the "y" goes in behind it, and
    // the pending edit now has to keep that "y": ["x",1].
    auto applied = pad.server_op(op(R"(["y"])"), 1);
    ASSERT_TRUE(applied);
    EXPECT_EQ(text_of(*applied), R"([1,"y"])");
    EXPECT_EQ(pad.text(), u"xy");
    EXPECT_EQ(pad.revision(), 1u);
    EXPECT_EQ(text_of(pad.resend(0)->op), R"(["x",1])");
}

TEST(PadState, RefusesEditsThatDontFitItsText) {
    PadState pad("abc");
    // An edit has to cover the whole text it applies to: [2] covers two units, but the text has
    // three.
    EXPECT_FALSE(pad.server_op(op("[2]"), 5));
    EXPECT_FALSE(pad.local_edit(op("[-2]")));
    type(pad, u"abcd");
    // Covers five units, while the server's text still has three. The refusal must leave text,
    // revision and the pending edit as they were, which the next lines check.
    EXPECT_FALSE(pad.server_op(op("[4,-1]"), 5));
    EXPECT_EQ(pad.text(), u"abcd");
    EXPECT_EQ(pad.revision(), 0u);
    EXPECT_EQ(text_of(pad.resend(0)->op), R"([3,"d"])");
}

TEST(PadState, ResendsOnTheNewerRevision) {
    PadState pad("");
    EXPECT_FALSE(pad.resend(9));
    EXPECT_EQ(pad.revision(), 0u);
    type(pad, u"x");
    // The base is the higher of the pad's own revision and the given one, so a late, lower number
    // doesn't take it back.
    EXPECT_EQ(pad.resend(9)->base, 9u);
    EXPECT_EQ(pad.resend(3)->base, 9u);
}

TEST(PadState, LoadsTheServersTextAndKeepsWhatWasTypedIfAsked) {
    PadState pad("mine");
    EXPECT_FALSE(pad.load("theirs", 3, false));
    EXPECT_EQ(pad.text(), u"theirs");
    // Nothing was typed since the last load, so there is nothing to keep or send even if asked.
    EXPECT_FALSE(pad.load("theirs", 4, true));
    EXPECT_FALSE(pad.has_pending());

    type(pad, u"theirs!");
    // What was typed becomes the difference between the new server text and the user's text: "the"
    // is kept and "irs!" is added.
    auto kept = pad.load("the", 7, true);
    ASSERT_TRUE(kept);
    EXPECT_EQ(text_of(kept->op), R"([3,"irs!"])");
    EXPECT_EQ(kept->base, 7u);
    EXPECT_EQ(pad.text(), u"theirs!");
}

TEST(PadState, MapsPositionsThroughWhatIsPending) {
    PadState pad("abcdef");
    type(pad, u"af");   // bcde deleted: outstanding
    type(pad, u"__af"); // and two units in front: buffered
    // Position 3 lies in the deleted part and falls back to 1, and the two units in front make it
    // 3. The end, 6, becomes 2 and then 4; anything beyond it counts as the end.
    EXPECT_EQ(pad.map_position(3), 3);
    EXPECT_EQ(pad.map_position(6), 4);
    EXPECT_EQ(pad.map_position(99), 4);
    EXPECT_EQ(PadState("ab").map_position(-7), 0);
}

namespace {

/// Orders everybody's edits as an account server may: a late edit is either transformed over what came before
/// it, or sent back as stale.
class ToyServer {
public:
    struct Frame {
        enum { Edit, Ack, Stale } kind;
        std::uint64_t revision;
        TextOp op = {};
    };
    struct Client {
        PadState pad{"start"};
        std::deque<PadState::Outgoing> sent = {};
        std::deque<Frame> received = {};
    };

    ToyServer(std::size_t clients, RandomEdits& random) : m_clients(clients), m_random(random) {}

    std::vector<Client>& clients() { return m_clients; }
    const std::u16string& text() const { return m_text; }

    // Needs at least one edit in author.sent. The revision is the number of edits taken so far, so
    // m_edits[base] is the first one that the author didn't know.
    void take_from(Client& author) {
        auto [op, base] = std::move(author.sent.front());
        author.sent.pop_front();
        // Drops a late edit in about half of the cases, so that both ways are tested. The Stale
        // frame queues behind the edits the author missed, which it therefore takes first.
        if (base < m_edits.size() && m_random.below(2))
            return author.received.push_back({Frame::Stale, m_edits.size()});
        // Afterwards the edit fits the current text, as if its author had known all the others.
        for (; base < m_edits.size(); ++base)
            op = op.transform(m_edits[base]).value().first;
        m_text = op.apply(m_text).value();
        // Has to come before the frames are queued, because the new size is the revision they
        // carry.
        m_edits.push_back(op);
        for (auto& client : m_clients)
            client.received.push_back({&client == &author ? Frame::Ack : Frame::Edit, m_edits.size(), op});
    }

private:
    std::vector<Client> m_clients;
    RandomEdits& m_random;
    std::vector<TextOp> m_edits;
    std::u16string m_text = u"start";
};

void send(ToyServer::Client& client, std::optional<PadState::Outgoing> edit) {
    if (edit)
        client.sent.push_back(std::move(*edit));
}

// Needs a received frame. Frames are taken in the order the server queued them, as each revision
// builds on the one before. An ack may release the next waiting edit, and a stale edit is sent
// again.
void take_frame(ToyServer::Client& client) {
    auto frame = std::move(client.received.front());
    client.received.pop_front();
    switch (frame.kind) {
    case ToyServer::Frame::Edit:
        ASSERT_TRUE(client.pad.server_op(frame.op, frame.revision));
        break;
    case ToyServer::Frame::Ack:
        send(client, client.pad.ack(frame.revision));
        break;
    case ToyServer::Frame::Stale:
        send(client, client.pad.resend(frame.revision));
        break;
    }
}

/// Moves one frame in either direction, if there is one.
void take_step(ToyServer& server, ToyServer::Client& client, RandomEdits& random) {
    // If the coin picks receiving but nothing has arrived, an edit is sent instead. The other way
    // round nothing happens, and the caller simply tries again.
    if (random.below(2) && !client.received.empty())
        take_frame(client);
    else if (!client.sent.empty())
        server.take_from(client);
}

} // namespace

TEST(PadState, EverybodyEndsWithTheSameText) {
    for (unsigned seed = 0; seed < 300; ++seed) {
        RandomEdits random(seed);
        ToyServer server(1 + random.below(4), random);
        auto& clients = server.clients();
        for (int step = 0; step < 200; ++step) {
            auto& client = clients[random.below(clients.size())];
            if (random.below(3) == 0)
                send(client, client.pad.local_edit(random.edit(client.pad.text().size())));
            else
                take_step(server, client, random);
        }
        // Both queues count: taking an ack can fill sent again, so one empty queue doesn't mean
        // that a client is done.
        auto is_busy = [](const auto& client) { return !client.sent.empty() || !client.received.empty(); };
        while (std::ranges::any_of(clients, is_busy))
            take_step(server, clients[random.below(clients.size())], random);
        for (const auto& client : clients) {
            ASSERT_EQ(client.pad.text(), server.text()) << "seed " << seed;
            ASSERT_FALSE(client.pad.has_pending());
        }
    }
}

} // namespace velmo
