#include "server/tests/child.h"
#include "server/tests/fixture.h"

#include <fmt/format.h>

#include <latch>
#include <map>
#include <sstream>
#include <thread>

namespace velmo::server::test {

namespace {

json::Object of_kind(std::string_view kind, json::Object frame) {
    frame.set("kind", kind);
    return frame;
}

json::Object acknowledgement(const json::Object& message) {
    return {{"t", "ack"}, {"mids", json::Array{message.text("mid")}}};
}

} // namespace

class Messages : public ServerTest {
protected:
    /// The contents of the next messages, in order.
    static std::vector<std::string> receive(TestClient& client, std::size_t count) {
        std::vector<std::string> contents;
        while (contents.size() < count) {
            auto frame = client.next();
            if (frame.text("t") != "msg")
                break;
            contents.push_back(content_of(frame));
        }
        return contents;
    }
};

TEST_F(Messages, ComeAgainInEachSessionUntilTheyAreAcknowledged) {
    auto from = connect(anna);
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(from.outcome(message(ben.id, fmt::format("message {}", i))), "ok");

    auto first = connect(ben);
    auto oldest = first.next();
    EXPECT_EQ(oldest.text("from"), anna.id);
    EXPECT_EQ(oldest.text("kind"), "msg");
    EXPECT_EQ(content_of(oldest), "message 0");
    EXPECT_EQ(receive(first, 4).back(), "message 4");

    // Acknowledging somebody else's message has no effect.
    from.send(acknowledgement(oldest));
    from.sync();
    auto second = connect(ben);
    auto again = second.next();
    EXPECT_EQ(again.text("mid"), oldest.text("mid"));
    EXPECT_EQ(again.integer("ts"), oldest.integer("ts"));
    second.send(acknowledgement(again));
    second.sync();

    restart();
    auto third = connect(ben);
    EXPECT_EQ(receive(third, 4),
              (std::vector<std::string>{"message 1", "message 2", "message 3", "message 4"}));
    EXPECT_TRUE(third.hears_nothing());
}

TEST_F(Messages, AreForwardedOrStoredAccordingToTheirKind) {
    struct Case {
        const char* kind;
        std::size_t size;
        const char* to_offline;
        const char* to_online;
    };
    auto from = connect(anna);
    auto check = [&](const Case& rule, const AccountId& to, const char* expected) {
        EXPECT_EQ(from.outcome(of_kind(rule.kind, message(to, "", rule.size))), expected)
            << rule.kind << " of " << rule.size << " bytes";
    };
    // As base64url, together with the rest of its frame, this is one mebibyte.
    constexpr std::size_t largest = 786'240;
    const std::vector<Case> cases = {
        {"msg", 82, "ok", "ok"},
        {"msg", 81, "bad_request", "bad_request"},
        {"msg", 6144, "ok", "ok"},
        {"msg", 6145, "too_big", "ok"},
        {"msg", largest, "too_big", "ok"},
        {"msg", largest + 1, "too_big", "too_big"},
        {"sync", 40'960, "rate", "ok"},
        {"sync", 40'961, "too_big", "too_big"},
        {"eph", 50'000, "offline", "ok"},
        {"call", 100, "offline", "ok"},
        {"else", 100, "bad_request", "bad_request"},
    };
    for (const auto& rule : cases)
        check(rule, ben.id, rule.to_offline);

    auto to = connect(ben, {anna.id});
    EXPECT_EQ(receive(to, 2).size(), 2U);
    for (const auto& rule : cases) {
        check(rule, ben.id, rule.to_online);
        if (std::string_view(rule.to_online) == "ok") {
            auto received = to.next();
            EXPECT_EQ(received.text("kind"), rule.kind);
            EXPECT_EQ(received.text("mid").has_value(), std::string_view(rule.kind) == "msg");
        }
    }
    server->hooks().set_limit("max_body_always", 1);
    EXPECT_EQ(from.outcome(message(ben.id, "", 6145)), "too_big");
    EXPECT_EQ(from.outcome(message("nobody", "")), "bad_request");
    EXPECT_EQ(from.outcome({{"t", "send"}, {"to", ben.id}, {"kind", "msg"}, {"body", "no base64"}}),
              "bad_request");
}

/// Otherwise, anybody who knows an account's id could record when its owner is online.
TEST_F(Messages, TellNobodyWhetherAStrangerIsThere) {
    const std::vector<json::Object> attempts = {
        message(ben.id, "1"),
        message(ben.id, "2", 6145),
        of_kind("eph", message(ben.id, "3")),
        of_kind("call", message(ben.id, "4")),
        of_kind("sync", message(ben.id, "5")),
        of_kind("sync", message(ben.id, "6", 40'961)),
        of_kind("call", {{"t", "send"}, {"to", ben.id}, {"body", sealed("7")}, {"ring", "call-1"}}),
        of_kind("eph", {{"t", "send"}, {"to", ben.id}, {"body", sealed("8")}, {"ring_end", "call-1"}}),
        message(ben.id, "9"),
        message(ben.id, "beyond the day's limit"),
    };
    server->hooks().set_limit("offline_per_day", 4);
    /// Everything that the server answers to somebody who makes these attempts, including the day's count.
    const auto answers = [&](const Person& stranger) {
        auto from = connect(stranger, {ben.id});
        std::vector<std::string> heard;
        heard.reserve(attempts.size());
        for (const auto& attempt : attempts)
            heard.push_back(from.outcome(attempt));
        while (!from.hears_nothing()) {
            const auto frame = from.next();
            heard.push_back(json::write(frame.object("usage") ? *frame.object("usage") : frame));
        }
        return heard;
    };
    const auto while_offline = answers(anna);
    EXPECT_EQ(while_offline.size(), attempts.size() + 4);

    auto to = connect(ben);
    EXPECT_EQ(receive(to, 4), (std::vector<std::string>{"1", "7", "8", "9"}));
    EXPECT_EQ(answers(cleo), while_offline);
    EXPECT_EQ(receive(to, 7), (std::vector<std::string>{"1", "3", "4", "5", "7", "8", "9"}));
    EXPECT_TRUE(to.hears_nothing());
}

TEST_F(Messages, ToPeopleWhoAreOfflineAreCounted) {
    server->hooks().set_limit("offline_per_day", 2);
    auto from = connect(anna);
    auto online = connect(cleo, {anna.id});
    EXPECT_EQ(from.outcome(message(ben.id, "1")), "ok");
    EXPECT_EQ(from.next().object("usage")->integer("offline_today"), 1);
    EXPECT_EQ(from.outcome(message(cleo.id, "doesn't count")), "ok");
    EXPECT_EQ(from.outcome(message(ben.id, "2")), "ok");
    EXPECT_EQ(from.outcome(message(ben.id, "3")), "limit");

    restart();
    TestClient again(server->port());
    EXPECT_EQ(again.sign_in(anna.identity).object("usage")->integer("offline_today"), 2);
}

TEST_F(Messages, CallsAreStoredAsMissedOnes) {
    const auto marked = [&](std::string_view kind, std::string_view mark) {
        auto frame = of_kind(kind, message(ben.id, mark));
        frame.set(std::string(mark), "call-1");
        return frame;
    };
    auto from = connect(anna);
    EXPECT_EQ(from.outcome(marked("call", "ring")), "ok");
    EXPECT_EQ(from.outcome(marked("eph", "ring_end")), "ok");
    EXPECT_EQ(from.outcome(marked("eph", "ring")), "offline");
    auto to = connect(ben, {anna.id});
    EXPECT_EQ(receive(to, 2), (std::vector<std::string>{"ring", "ring_end"}));
    EXPECT_EQ(from.outcome(marked("call", "ring")), "ok");
    EXPECT_EQ(to.next().text("kind"), "call");
}

TEST_F(Messages, ExpireOnTheServer) {
    auto from = connect(anna);
    EXPECT_EQ(from.outcome(message(ben.id, "1")), "ok");
    options.limits.wait_days = 0;
    restart();
    auto to = connect(ben);
    EXPECT_TRUE(to.hears_nothing());
}

TEST_F(Messages, WaitOnTheDiskForAClientThatReadsSlowly) {
    constexpr int count = 60; // more than fits into the buffers on the way
    auto from = connect(anna);
    auto slow = connect(ben, {anna.id});
    for (int i = 0; i < count; ++i)
        ASSERT_EQ(from.outcome(message(ben.id, std::to_string(i), 200'000)), "ok");
    for (int i = 0; i < count; ++i)
        ASSERT_EQ(content_of(slow.next()), std::to_string(i));
    EXPECT_TRUE(slow.hears_nothing());
}

/// People write as fast as they can while the server is killed.
class Crash : public testing::Test {
protected:
    struct Sender {
        Identity identity = new_identity();
        int sent = 0;
        std::vector<int> confirmed{};
    };

    /// Counts down once a person is writing steadily.
    void write_until_killed(std::uint16_t port, Sender& sender, std::latch& under_way) const {
        TestClient client(port);
        client.sign_in(sender.identity);
        for (int i = 0;; ++i) {
            if (i == 10)
                under_way.count_down();
            auto content = fmt::format("{} {}", sender.identity.account(), ++sender.sent);
            if (!client.try_ask(message(recipient.account(), content)))
                return;
            sender.confirmed.push_back(sender.sent);
        }
    }

    /// Everything that is stored for the recipient: the server's id and time, and the content.
    std::vector<std::string> read_all(std::uint16_t port) const {
        TestClient client(port);
        client.sign_in(recipient);
        std::vector<std::string> messages;
        while (!client.hears_nothing(300ms)) {
            auto frame = client.next();
            messages.push_back(
                fmt::format("{} {} {}", *frame.text("mid"), *frame.integer("ts"), content_of(frame)));
        }
        return messages;
    }

    static json::Object message(const AccountId& to, std::string_view content) {
        return {{"t", "send"}, {"to", to}, {"kind", "msg"}, {"body", sealed(content)}};
    }

    TemporaryFolder folder;
    Identity recipient = new_identity();
};

TEST_F(Crash, LosesNothingThatWasConfirmed) {
    std::vector<Sender> senders(8);
    for (int round = 0; round < 3; ++round) {
        ChildServer child(folder.path);
        ASSERT_NE(child.port(), 0);
        TestClient online(child.port()); // There is no limit for somebody who is online.
        online.sign_in(recipient);
        json::Array watched;
        for (const auto& sender : senders)
            watched.emplace_back(sender.identity.account());
        online.send({{"t", "watch"}, {"accounts", std::move(watched)}});
        online.sync();
        std::latch under_way(static_cast<std::ptrdiff_t>(senders.size()));
        std::vector<std::jthread> threads;
        threads.reserve(senders.size());
        for (auto& sender : senders)
            threads.emplace_back([&] { write_until_killed(child.port(), sender, under_way); });
        under_way.wait();
        child.kill();
    }

    std::vector<std::string> stored;
    for (int round = 0; round < 2; ++round) {
        ChildServer child(folder.path);
        auto now_stored = read_all(child.port());
        EXPECT_TRUE(round == 0 || stored == now_stored) << "marks, times and order must stay";
        stored = std::move(now_stored);
    }
    std::int64_t last_mid = 0;
    std::map<std::string, std::vector<int>> received;
    for (const auto& message : stored) {
        std::istringstream fields(message);
        std::int64_t mid = 0, ts = 0;
        std::string sender;
        int number = 0;
        fields >> mid >> ts >> sender >> number;
        EXPECT_GT(mid, std::exchange(last_mid, mid));
        received[sender].push_back(number);
    }
    for (const auto& sender : senders) {
        const auto& numbers = received[sender.identity.account()];
        EXPECT_TRUE(std::ranges::is_sorted(numbers, std::less_equal())) << "doubled or out of order";
        EXPECT_TRUE(std::ranges::includes(numbers, sender.confirmed)) << "lost";
    }
}

} // namespace velmo::server::test
