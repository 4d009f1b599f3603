#include "core/pad_state.h"
#include "server/tests/fixture.h"

#include <random>

namespace velmo::server::test {

namespace {

const std::string pad(43, 'A');

json::Object join(std::string_view seed) { return {{"t", "pad-join"}, {"pad", pad}, {"seed", seed}}; }

json::Object edit(const PadState::Outgoing& edit) {
    return {{"t", "pad-op"}, {"pad", pad}, {"base", edit.base}, {"op", *edit.op.to_json()}};
}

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
    struct Editor {
        TestClient client;
        PadState state{""};
        bool joined = false;
    };
    std::vector<Editor> editors;
    for (const auto* person : {&anna, &ben, &cleo})
        editors.emplace_back(connect(*person));

    auto send = [](Editor& editor, const std::optional<PadState::Outgoing>& outgoing) {
        if (outgoing)
            editor.client.send(edit(*outgoing));
    };
    auto take_in = [&](Editor& editor, const json::Object& frame) {
        auto type = frame.text("t");
        std::uint64_t revision = frame.integer("rev").value_or(0);
        if (type == "pad")
            send(editor,
                 editor.state.load(*frame.text("text"), revision, std::exchange(editor.joined, true)));
        else if (type == "pad-op")
            EXPECT_TRUE(editor.state.server_op(*TextOp::from_json(*frame.find("op")), revision));
        else if (type == "pad-ack")
            send(editor, editor.state.ack(revision));
        else if (type == "pad-stale")
            send(editor, editor.state.resend(revision));
        else
            EXPECT_EQ(type, "pad-people");
    };
    auto take_in_all = [&](std::chrono::milliseconds patience) {
        bool any = false;
        for (auto& editor : editors)
            for (; !editor.client.hears_nothing(patience); any = true)
                take_in(editor, editor.client.next());
        return any;
    };

    for (auto& editor : editors)
        editor.client.send(join("The list"));
    while (take_in_all(20ms)) {
    }
    std::mt19937 random(1); // NOLINT: the same edits in every run
    for (int i = 0; i < 300; ++i) {
        auto& editor = editors[random() % editors.size()];
        auto changed = editor.state.text();
        auto at = random() % (changed.size() + 1);
        if (random() % 3 == 0)
            changed.erase(at, random() % 4);
        else
            changed.insert(at, textop::string_to_utf16(i % 7 == 0 ? "€" : "ab"));
        send(editor, editor.state.local_edit(textop::diff(editor.state.text(), changed)));
        if (random() % 4 == 0)
            take_in_all(1ms);
    }
    while (take_in_all(50ms)) {
    }
    for (const auto& editor : editors) {
        EXPECT_FALSE(editor.state.has_pending());
        EXPECT_EQ(textop::utf16_to_string(editor.state.text()),
                  textop::utf16_to_string(editors[0].state.text()));
    }
    EXPECT_GT(editors[0].state.revision(), 30U);
}

} // namespace velmo::server::test
