#include "messenger/notes.h"

#include "messenger/bench/measure.h"
#include "messenger/bench/messenger_sections.h"
#include "messenger/chats.h"
#include "messenger/engine/state.h"
#include "messenger/notes/unnamed_text.h"
#include "platform/tests/temporary_folder.h"
#include "store/rows.h"

#include <thread>

namespace velmo::bench {
namespace {

using namespace std::chrono_literals;

/// A person who already knows the other one.
struct Writer {
    TemporaryFolder folder{};
    std::unique_ptr<Messenger> messenger{};

    void know(const Messenger& other) const {
        const auto& key = other.state().identity.x25519_public();
        const ContactRow row{.account = other.account(),
                             .ik = {key.begin(), key.end()},
                             .name = "Writer",
                             .state = ContactState::Active};
        messenger->state().store->write([&](sqlite::Connection& db) { return row.insert(db); }).value();
    }
};

std::u16string long_text() {
    std::u16string text;
    for (int line = 0; text.size() < 99'000; ++line)
        text += textop::string_to_utf16(
            fmt::format("Line {} of a note that many people write together.\n", line));
    return text;
}

/// An older program's copy doesn't name its letters, so each of its words is searched in the user's text.
void measure_older_copies() {
    const auto base = long_text();
    std::u16string lines, others, one_line, other_line;
    for (int i = 0; i < 50'000; ++i) {
        lines += u"a\n";
        others += i % 2 == 0 ? u"a\n" : u"b\n";
        one_line += u"a ";
        other_line += i % 2 == 0 ? u"a " : u"b ";
    }
    auto changed = base;
    for (std::size_t at = 0; at < changed.size(); at += 5'000)
        changed.insert(changed.find(u' ', at), u" new");
    const struct {
        std::string_view name;
        const std::u16string &mine, &theirs;
    } cases[] = {{"an older program's copy of 100,000 letters", base, changed},
                 {"the same, nearly equal in every line", lines, others},
                 {"the same, nearly equal in a single line", one_line, other_line}};
    for (const auto& [name, mine, theirs] : cases) {
        SharedText text;
        LetterName next{1, 1};
        text.edit(textop::diff(u"", mine), next);
        TextOp known;
        known.retain(theirs.size());
        measure(name, [&] {
            auto merged = text;
            notes::take_unnamed(merged, text, {theirs, known, LetterName::made_up});
        });
    }
}

} // namespace

void measure_notes(const std::string& server) {
    measure_older_copies(); // goal: 200 ms
    Writer ann, bob;
    for (auto* writer : {&ann, &bob})
        writer->messenger =
            Messenger::open(Store::open(writer->folder.path() / "velmo.db", Secret<32>()).value(), server)
                .value();
    ann.know(*bob.messenger);
    bob.know(*ann.messenger);
    const auto chat = operations::direct_chat(*ann.messenger, bob.messenger->account()).wait().value();
    operations::direct_chat(*bob.messenger, ann.messenger->account()).wait().value();
    ann.messenger->start();
    bob.messenger->start();

    const auto anns = OpenNote::open(*ann.messenger, chat).value();
    auto text = long_text();
    anns->edit(textop::diff(u"", text)).value();
    const auto bobs = OpenNote::open(*bob.messenger, chat).value();
    while (bobs->text() != text)
        std::this_thread::sleep_for(1ms);
    measure("a letter in a note of 100,000, until others have it", [&] {
        TextOp letter;
        letter.retain(text.size() / 2);
        letter.insert(u"a");
        letter.retain(text.size() - text.size() / 2);
        text.insert(text.size() / 2, 1, u'a');
        anns->edit(letter).value();
        while (!bobs->take_edit())
            std::this_thread::sleep_for(100us);
    });
}

} // namespace velmo::bench
