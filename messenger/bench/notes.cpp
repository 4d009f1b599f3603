#include "messenger/notes.h"

#include "messenger/bench/measure.h"
#include "messenger/bench/messenger_sections.h"
#include "messenger/chats.h"
#include "messenger/engine/state.h"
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

} // namespace

void measure_notes(const std::string& server) {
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
