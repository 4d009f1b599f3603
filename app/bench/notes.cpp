/*
 * Measures typing beside and in a long shared note, and how long a letter takes to show up in the
 * other person's window. A child process creates two accounts that know each other, then runs a
 * program with a window for each of them; both connect to the same server. Ann's window does the
 * typing, and Bob's is watched for the result.
 */
#include "app/bench/bench_account.h"
#include "app/bench/figures.h"
#include "app/bench/running.h"
#include "app/bench/used_window.h"
#include "app/bench/window_sections.h"
#include "app/start/program.h"
#include "app/ui/window.h"
#include "core/ids.h"
#include "messenger/engine/own_identity.h"
#include "store/rows.h"
#include "store/store.h"
#include "store/vault.h"

#include <QGuiApplication>
#include <fmt/format.h>

namespace velmo::bench {
namespace {

namespace fs = std::filesystem;

// There must be exactly two: the code finds the other person of i as 1 - i.
constexpr std::array people{"Ann", "Bob"};

fs::path folder(const char* person) { return account_folder().parent_path() / "notes" / person; }

// Four digits fit all the numbers up to 1999, so the lines are equally long: 48 characters with
// the line break, 96,000 in total.
std::string long_note() {
    std::string text;
    for (int line = 0; line < 2000; ++line)
        text += fmt::format("{:04} is the number of this line of a long note.\n", line);
    return text;
}

// Writes one person's side: the own name, the other as an active contact, the chat between them
// and the note. It runs once per account with the roles swapped, and the first error ends it.
sqlite::Result<void> write_person(sqlite::Connection& db, const char* own_name, const Identity& own,
                                  const char* name, const Identity& other) {
    const auto& key = other.x25519_public();
    const ContactRow contact{.account = other.account(),
                             .ik = {key.begin(), key.end()},
                             .name = name,
                             .state = ContactState::Active};
    // The accounts come in the opposite order for the other person. Both sides must still get the
    // same id, or the notes wouldn't belong to one chat.
    const auto chat = direct_conversation_id(own.account(), other.account());
    TRY(Store::set_meta(db, "name", bytes_of(std::string_view(own_name))));
    TRY(contact.insert(db));
    TRY(ConversationRow::make(chat, ChatKind::Direct, contact.account, now_ms()).insert(db));
    // Text and time are the same in both accounts, so neither copy starts out as the newer one.
    TRY(db.run("INSERT INTO sharedNote(conv, text, updatedAt) VALUES (?, ?, 1)", chat, long_note()));
    return {};
}

/// Creates two accounts that know each other and share a note. They are recreated each time, because the
/// measurement makes the note longer.
void make_accounts() {
    const auto keys = desktop_key_wrapper();
    std::vector<std::unique_ptr<Store>> stores;
    std::vector<Identity> identities;
    // Both accounts are opened before anything is written, because each side needs the identity of
    // the other. The stores close when the function returns, before the programs open these
    // folders.
    for (const auto* person : people) {
        fs::remove_all(folder(person));
        fs::create_directories(folder(person));
        stores.push_back(Vault(folder(person), *keys).open_account().value());
        identities.push_back(open_identity(*stores.back()).value());
    }
    const auto chat = direct_conversation_id(identities[0].account(), identities[1].account());
    for (std::size_t i = 0; i < people.size(); ++i) {
        stores[i]
            ->write([&](sqlite::Connection& db) {
                return write_person(db, people[i], identities[i], people[1 - i], identities[1 - i]);
            })
            .value();
        prefs::save({.last_chat = chat}, folder(people[i])).value();
    }
}

// The first click brings up the note, the second puts the keyboard focus into its text. The rest
// in between gives the editor time to appear.
void open_note(Used& window) {
    window.hand().click(middle_of(window.element("chat-notes")));
    window.rest();
    window.hand().click(middle_of(window.element("note-editor")));
    window.rest();
}

void measure_seeing(Used& writer, Used& reader) {
    std::vector<double> times;
    const auto length_in = [](const Used& window) {
        return window.element("note-editor").property("length").toInt();
    };
    const auto length = [&] { return length_in(reader); };
    // With an action that does nothing, this is a plain wait; its time isn't used.
    reader.time([] {}, [&] { return length() == length_in(writer); }); // The two texts are merged first.
    for (int letter = 0; letter < 100; ++letter) {
        // Taken from the reader, which has caught up by now: a round doesn't end until its letter
        // has arrived. So there is one letter under way at a time, and an increase by one can't
        // come from an earlier one.
        const int before = length();
        times.push_back(
            reader.time([&] { writer.hand().type("a"); }, [&] { return length() == before + 1; }));
    }
    print("key press to letter in the other window", median(times), "ms", "50 at most");
    print("  95 of 100", percentile(times, 0.95), "ms");
}

} // namespace

void run_with_notes(const std::string& server) { run_again({"notes", QString::fromStdString(server)}); }

int measure_notes(int count, char** arguments) {
    ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
    const QGuiApplication application(count, arguments);
    make_accounts();
    prepare_windows();
    // The program is returned as a pointer that the caller has to keep, since the window lives as
    // long as it does.
    const auto open = [&](const char* person) {
        auto program =
            std::make_unique<Program>(StartOptions{.server = arguments[2], .data_folder = folder(person)},
                                      Instance::acquire(folder(person)));
        program->start();
        return program;
    };
    const auto bobs = open(people[1]);
    auto& bobs_window = shown_window();
    Used bob(bobs_window);
    const auto anns = open(people[0]); // the window opened last has the keyboard focus
    // Bob's window is already open, so it is passed along to get the other one.
    Used ann(shown_window("messages", &bobs_window));
    ann.rest();
    fmt::print("\nBeside a shared note of 100,000 characters in 2,000 lines; in the composer:\n");
    ann.hand().click(middle_of(ann.element("composer")));
    measure_typing(ann);
    fmt::print("In the note:\n");
    open_note(ann);
    measure_typing(ann);
    // Bob's note is opened after the typing was measured, so that showing the letters there
    // doesn't count in Ann's times.
    open_note(bob);
    measure_seeing(ann, bob);
    return 0;
}

} // namespace velmo::bench
