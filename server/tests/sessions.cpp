/*
 * Tests sign-in and presence reports through real WebSocket clients of one test server. The
 * presence tests send watch lists and status changes, then check the resulting frames in order of
 * arrival. A report passes between two accounts only while both have each other on their lists, so
 * most steps change one side and look at the other. An unexpected report stays queued in its
 * client and upsets the next check there.
 */
#include "server/tests/fixture.h"

namespace velmo::server::test {

using Sessions = ServerTest;

namespace {

/// The next frame must be this presence report.
void expect_presence(TestClient& client, const AccountId& account, bool online) {
    auto frame = client.next();
    EXPECT_EQ(frame.text("t"), "presence");
    EXPECT_EQ(frame.text("account"), account);
    EXPECT_EQ(frame.flag("online"), online);
}

} // namespace

TEST_F(Sessions, ReadyTellsTheAccountItsLimits) {
    TestClient client(server->port());
    auto ready = client.sign_in(anna.identity);
    EXPECT_EQ(json::write(ready),
              R"({"t":"ready","account":")" + anna.id +
                  R"(","tier":"free","limits":{"offline_per_day":5000,"max_body":6144,)"
                  R"("wait_days":30,"blobs":true,"blob_max":104857600,"host_calls":true},)"
                  R"("usage":{"offline_today":0,"traffic_month":0}})");
    client.send({{"t", "ping"}});
    EXPECT_EQ(json::write(client.next()), R"({"t":"pong"})");
}

TEST_F(Sessions, AnAuthProofIsRefusedOnAnotherConnection) {
    TestClient first(server->port()), second(server->port());
    // The proof covers the first connection's nonce, while the second was greeted with its own.
    auto proof = auth_proof(anna.identity, first.nonce());
    second.send({{"t", "auth"}, {"pub", proof.pub}, {"sig", proof.sig}});
    EXPECT_EQ(json::write(second.next()), R"({"t":"error","code":"auth"})");
    EXPECT_TRUE(second.is_ended());
}

TEST_F(Sessions, WatchersHearWhoComesAndGoes) {
    auto watcher = connect(anna);
    watcher.send(watch({anna.id, ben.id, cleo.id}));
    auto online = connect(ben);
    online.send(watch({anna.id}));
    // The report comes only once ben lists anna too. Cleo never connects, so nothing is expected
    // about her.
    expect_presence(watcher, ben.id, true);
    expect_presence(online, anna.id, true);

    // A newer session takes over unnoticed, and accounts that remain on the list aren't reported again.
    auto newer = connect(ben);
    EXPECT_TRUE(online.is_ended());
    newer.send(watch({anna.id}));
    expect_presence(newer, anna.id, true);
    watcher.send(watch({ben.id}));
    // This covers the takeover as well: a report caused by it would still be unread in this
    // client.
    EXPECT_TRUE(watcher.hears_nothing());
    // Anna stays connected, but with an empty list she counts as offline for ben. Listing him
    // again then brings a fresh report.
    watcher.send(watch({}));
    expect_presence(newer, anna.id, false);
    watcher.send(watch({ben.id}));
    expect_presence(watcher, ben.id, true);

    newer.vanish();
    expect_presence(watcher, ben.id, false);
}

/// Anybody can know somebody's id, from a group for instance.
TEST_F(Sessions, PresenceIsOnlyToldToPeopleWhomOneWatchesToo) {
    auto watcher = connect(cleo);
    watcher.send(watch({ben.id}));
    auto client = connect(ben);
    client.send(watch({anna.id}));
    client.send({{"t", "status"}, {"invisible", true}});
    client.send({{"t", "status"}, {"invisible", false}});
    EXPECT_TRUE(watcher.hears_nothing(400ms));
    client.send(watch({anna.id, cleo.id}));
    expect_presence(watcher, ben.id, true);
    client.send(watch({anna.id}));
    expect_presence(watcher, ben.id, false);
    // Cleo was told "offline" when ben took her off his list, so the real disconnection must not
    // be reported a second time.
    client.vanish();
    EXPECT_TRUE(watcher.hears_nothing());
}

/// When somebody's connection is replaced by a new one, messages from their friends must not fail in the
/// meantime.
TEST_F(Sessions, SomebodyWhoReconnectsStaysOnlineForOthers) {
    auto watched = connect(anna, {ben.id});
    const json::Object call = {{"t", "send"}, {"to", ben.id}, {"kind", "call"}, {"body", sealed("hello")}};
    connect(ben, {anna.id}).vanish();
    expect_presence(watched, ben.id, true);
    // Waiting for this report makes sure that the server has noticed the lost connection before
    // the call is tried.
    expect_presence(watched, ben.id, false);
    EXPECT_EQ(watched.outcome(call), "offline");
    // No list is sent here, yet the calls succeed: the one from ben's earlier connection still
    // counts.
    auto back = connect(ben);
    EXPECT_EQ(watched.outcome(call), "ok");
    EXPECT_EQ(watched.outcome(message(ben.id, "long", 50'000)), "ok");
    back.send(watch({}));
    // The list and the next call travel on different connections, so without waiting the call
    // could overtake the list.
    back.sync();
    EXPECT_EQ(watched.outcome(call), "offline");
}

TEST_F(Sessions, WhoStartsInvisibleIsNeverReportedOnline) {
    auto watcher = connect(anna);
    watcher.send(watch({ben.id}));
    auto invisible = connect(ben);
    // The status has to precede the list; in the other order ben would briefly be visible to anna.
    invisible.send({{"t", "status"}, {"invisible", true}});
    invisible.send(watch({anna.id}));
    EXPECT_TRUE(watcher.hears_nothing(400ms));
    invisible.send({{"t", "status"}, {"invisible", false}});
    expect_presence(watcher, ben.id, true);
    invisible.send({{"t", "status"}, {"invisible", true}});
    expect_presence(watcher, ben.id, false);
}

} // namespace velmo::server::test
