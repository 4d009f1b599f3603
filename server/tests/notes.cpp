#include "core/shared_text.h"
#include "server/tests/fixture.h"

#include <random>

namespace velmo::server::test {

namespace {

const std::string pad(43, 'A');

json::Object join(std::string_view seed) { return {{"t", "pad-join"}, {"pad", pad}, {"seed", seed}}; }

SharedText named(std::u16string_view text) {
    LetterName next{20, 1};
    SharedText letters;
    letters.edit(textop::diff(u"", text), next);
    return letters;
}
json::Object join(const SharedText& seed) {
    auto frame = join(textop::utf16_to_string(seed.units()));
    frame.set("runs", seed.names());
    return frame;
}
json::Object edit(const SharedText& before, const SharedText& after, std::int64_t base) {
    return {{"t", "pad-op"},
            {"pad", pad},
            {"base", base},
            {"op", *before.edit_to(after).to_json()},
            {"runs", after.since(before).names()}};
}

/// Somebody who has the note open, and names their letters.
struct Editor {
    TestClient client;
    LetterName next;
    SharedText text{}, there{};
    std::optional<SharedText> sent{};
    std::int64_t revision = -1;

    void take_in(const json::Object& frame) {
        const auto type = frame.text("t");
        if (type == "pad-people")
            return;
        if (type == "pad")
            there =
                SharedText::read(textop::string_to_utf16(*frame.text("text")), *frame.text("runs")).value();
        else if (type == "pad-op")
            EXPECT_TRUE(there.apply(*TextOp::from_json(*frame.find("op")), *frame.text("runs")));
        else
            EXPECT_TRUE(type == "pad-ack" || type == "pad-stale");
        if (type == "pad-ack")
            there = *sent;
        if (type == "pad-ack" || type == "pad-stale")
            sent.reset();
        revision = *frame.integer("rev");
        text.merge(there);
        send();
    }
    void send() {
        if (sent || revision < 0 || text.units() == there.units())
            return;
        sent = text;
        client.send(edit(there, text, revision));
    }
};

} // namespace

using Notes = ServerTest;

TEST_F(Notes, EveryoneSeesEditsSelectionsAndPeople) {
    auto first = connect(anna);
    auto second = connect(ben);
    first.send(join("Milk 🥛"));
    const auto opened = first.next();
    const std::string name(opened.array("people")->at(0).as_object()->text("s").value());
    EXPECT_EQ(json::write(opened), R"({"t":"pad","pad":")" + pad +
                                       R"(","text":"Milk 🥛","rev":0,"people":[{"s":")" + name +
                                       R"(","a":")" + anna.id + R"("}]})");
    second.send(join("another seed"));
    EXPECT_EQ(second.next().text("text"), "Milk 🥛");
    EXPECT_EQ(first.next().array("people")->size(), 2U);

    first.send({{"t", "pad-sel"}, {"pad", pad}, {"sel", json::Array{5, 7}}});
    EXPECT_EQ(json::write(second.next()),
              R"({"t":"pad-sel","pad":")" + pad + R"(","s":")" + name + R"(","sel":[5,7]})");
    second.send({{"t", "pad-op"}, {"pad", pad}, {"base", 0}, {"op", json::Array{"Fresh ", 7}}});
    EXPECT_EQ(json::write(second.next()), R"({"t":"pad-ack","pad":")" + pad + R"(","rev":1})");
    EXPECT_EQ(json::write(first.next()),
              R"({"t":"pad-op","pad":")" + pad + R"(","op":["Fresh ",7],"rev":1})");

    // The selection moved with its text, and the note is forgotten with its last editor.
    auto third = connect(cleo);
    third.send(join(""));
    EXPECT_EQ(json::write(*third.next().array("people")->at(0).as_object()->find("sel")), "[11,13]");
    third.vanish();
    EXPECT_EQ(first.next().array("people")->size(), 3U);
    EXPECT_EQ(first.next().array("people")->size(), 2U);
    first.send({{"t", "pad-leave"}, {"pad", pad}});
    first.sync();
    server->hooks().drop(ben.id, ServerHooks::Ending::Cut);
    first.send(join("new"));
    EXPECT_EQ(first.next().text("text"), "new");
}

TEST_F(Notes, RefuseEditsThatDontFit) {
    auto client = connect(anna);
    client.send(join("12345"));
    client.next();
    auto outcome = [&](int base, json::Value op) {
        client.send({{"t", "pad-op"}, {"pad", pad}, {"base", base}, {"op", std::move(op)}});
        auto answer = client.next();
        return std::string(answer.text("code").value_or(answer.text("t").value_or("")));
    };
    EXPECT_EQ(outcome(0, json::Array{4}), "bad_op");
    EXPECT_EQ(outcome(0, json::Array{5, 0}), "bad_op");
    EXPECT_EQ(outcome(0, "x"), "bad_op");
    EXPECT_EQ(outcome(1, json::Array{5}), "bad_op");
    EXPECT_EQ(outcome(0, json::Array{std::string(200'000, 'x'), 5}), "too_long");
    EXPECT_EQ(outcome(0, json::Array{5, "6"}), "pad-ack");
    EXPECT_EQ(outcome(0, json::Array{5}), "pad-stale");
}

TEST_F(Notes, ManyEditorsEndWithTheSameText) {
    std::vector<Editor> editors;
    for (const auto* person : {&anna, &ben, &cleo})
        editors.push_back({.client = connect(*person), .next = {editors.size() + 1, 1}});
    const auto take_in_all = [&](std::chrono::milliseconds patience) {
        bool any = false;
        for (auto& editor : editors)
            for (; !editor.client.hears_nothing(patience); any = true)
                editor.take_in(editor.client.next());
        return any;
    };

    for (auto& editor : editors)
        editor.client.send(join(named(u"The list")));
    while (take_in_all(20ms)) {
    }
    std::mt19937 random(1); // NOLINT: the same edits in every run
    for (int i = 0; i < 300; ++i) {
        auto& editor = editors[random() % editors.size()];
        auto changed = editor.text.units();
        const auto at = random() % (changed.size() + 1);
        if (random() % 3 == 0)
            changed.erase(at, random() % 4);
        else
            changed.insert(at, i % 7 == 0 ? u"€" : u"ab");
        ASSERT_TRUE(editor.text.edit(textop::diff(editor.text.units(), changed), editor.next));
        editor.send();
        if (random() % 4 == 0)
            take_in_all(1ms);
    }
    while (take_in_all(50ms)) {
    }
    for (const auto& editor : editors)
        EXPECT_EQ(editor.text.units(), editors[0].text.units());
    EXPECT_TRUE(editors[0].text.is_known_to(editors[2].text));
    EXPECT_GT(editors[0].revision, 30);
}

/// Otherwise, what an older program writes would reach the others twice: from the server, and in its copy.
TEST_F(Notes, KeepLettersWithNamesApartFromThoseWithout) {
    auto older = connect(anna), newer = connect(ben);
    older.send(join("Milk"));
    older.next();
    const auto tea = named(u"Tea");
    newer.send(join(tea));
    const auto opened = newer.next();
    EXPECT_EQ(opened.text("text"), "Tea");
    EXPECT_EQ(opened.text("runs"), tea.names());
    EXPECT_EQ(opened.array("people")->size(), 1U);

    auto more = tea;
    LetterName next{21, 1};
    more.edit(textop::diff(u"Tea", u"Teabags"), next);
    newer.send(edit(tea, more, 0));
    EXPECT_EQ(newer.next().text("t"), "pad-ack");
    older.send({{"t", "pad-op"}, {"pad", pad}, {"base", 0}, {"op", json::Array{4, "!"}}});
    EXPECT_EQ(older.next().text("t"), "pad-ack");
    EXPECT_TRUE(newer.hears_nothing(50ms));

    newer.send({{"t", "pad-leave"}, {"pad", pad}, {"runs", ""}});
    newer.send(join(SharedText()));
    EXPECT_EQ(newer.next().text("text"), "");
}

TEST_F(Notes, RefuseNamesThatDontFit) {
    auto client = connect(anna);
    const auto tea = named(u"Tea");
    const auto outcome = [&](json::Object frame, std::string_view names) {
        frame.set("runs", names);
        client.send(frame);
        const auto answer = client.next();
        return std::string(answer.text("code").value_or(answer.text("t").value_or("")));
    };
    EXPECT_EQ(outcome(join("Tea"), named(u"Te").names()), "bad_op");
    EXPECT_EQ(outcome(join("Tea"), "?"), "bad_op");
    EXPECT_EQ(outcome(join("Tea"), tea.names()), "pad");
    const json::Object edit{{"t", "pad-op"}, {"pad", pad}, {"base", 0}, {"op", json::Array{3, "s"}}};
    for (const auto& names : {std::string(), tea.names(), SharedText().names()})
        EXPECT_EQ(outcome(edit, names), "bad_op") << names;
}

} // namespace velmo::server::test
