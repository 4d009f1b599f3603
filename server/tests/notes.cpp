#include "core/shared_text.h"
#include "server/tests/fixture.h"

#include <random>

namespace velmo::server::test {

namespace {

const std::string pad(43, 'A');

json::Object join(std::string_view seed) { return {{"t", "pad-join"}, {"pad", pad}, {"seed", seed}}; }

/// Somebody who has the note open. Older programs don't know the names of letters, and see only the text.
struct Editor {
    TestClient client;
    bool knows_names = false;
    SharedText text{}, there{};
    std::optional<SharedText> sent{};
    LetterName next{}, next_there{};
    std::int64_t revision = -1;

    void join(std::string_view seed) {
        auto frame = test::join(seed);
        if (knows_names)
            frame.set("runs", "");
        client.send(frame);
    }
    void take_in(const json::Object& frame) {
        const auto type = frame.text("t"), names = frame.text("runs");
        EXPECT_EQ(names.has_value(), knows_names && (type == "pad" || type == "pad-op"));
        if (type == "pad") {
            const auto units = textop::string_to_utf16(*frame.text("text"));
            if (knows_names)
                there = SharedText::read(units, *names).value();
            else
                there.edit(textop::diff(u"", units), next_there);
        } else if (type == "pad-op") {
            const auto op = *TextOp::from_json(*frame.find("op"));
            EXPECT_TRUE(knows_names ? there.apply(op, *names) : there.edit(op, next_there));
        } else if (type == "pad-people") {
            return;
        } else {
            EXPECT_TRUE(type == "pad-ack" || type == "pad-stale");
            if (type == "pad-ack")
                there = *sent;
            sent.reset();
        }
        revision = *frame.integer("rev");
        EXPECT_TRUE(text.merge(there));
        send();
    }
    void send() {
        if (sent || revision < 0 || text.units() == there.units())
            return;
        json::Object frame{
            {"t", "pad-op"}, {"pad", pad}, {"base", revision}, {"op", *there.edit_to(text)->to_json()}};
        if (knows_names)
            frame.set("runs", text.names_since(there));
        sent = text;
        client.send(frame);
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
    for (const auto* person : {&anna, &ben, &cleo}) {
        editors.push_back({.client = connect(*person), .knows_names = person != &ben});
        editors.back().next = {editors.size(), 1};
        editors.back().next_there = {editors.size() + 10, 1};
    }
    const auto take_in_all = [&](std::chrono::milliseconds patience) {
        bool any = false;
        for (auto& editor : editors)
            for (; !editor.client.hears_nothing(patience); any = true)
                editor.take_in(editor.client.next());
        return any;
    };

    // The first one gives names to the whole text.
    LetterName next{20, 1};
    SharedText list;
    list.edit(textop::diff(u"", u"The list"), next);
    editors[0].client.send({{"t", "pad-join"}, {"pad", pad}, {"seed", "The list"}, {"runs", list.names()}});
    for (auto* editor : {&editors[1], &editors[2]})
        editor->join("");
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

/// An older program has opened the note. Whoever comes next names its letters, unless the text has changed
/// since.
TEST_F(Notes, GetTheirNamesFromTheFirstWhoKnowsThem) {
    auto first = connect(anna), second = connect(ben);
    first.send(join("Milk"));
    first.next();
    const auto named = [](std::u16string_view text) {
        LetterName next{1, 1};
        SharedText names;
        names.edit(textop::diff(u"", text), next);
        return names.names();
    };
    const auto answer = [&](std::int64_t revision, const std::string& names) {
        second.send({{"t", "pad-join"}, {"pad", pad}, {"seed", ""}, {"rev", revision}, {"runs", names}});
        return std::string(*second.next().text("runs"));
    };
    EXPECT_EQ(answer(0, named(u"")), "");
    EXPECT_EQ(answer(1, named(u"Milk")), "");
    EXPECT_EQ(answer(0, named(u"Milk")), named(u"Milk"));
    EXPECT_EQ(answer(0, named(u"Mi")), named(u"Milk"));
}

} // namespace velmo::server::test
