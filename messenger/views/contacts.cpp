#include "messenger/contacts.h"

#include "core/base64url.h"
#include "core/contact_link.h"
#include "core/ids.h"
#include "core/safety_number.h"
#include "core/text.h"
#include "messenger/engine/read.h"
#include "messenger/records/contact_requests.h"
#include "messenger/views/person.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace velmo::views {
namespace {

/// People with the same name stay in their original order.
std::vector<Person> sorted_by_name(std::vector<Person> people) {
    std::multimap<std::string, Person> sorted;
    for (auto& person : people)
        sorted.emplace(text::lower(person.display_name), std::move(person));
    std::ranges::move(sorted | std::views::values, people.begin());
    return people;
}

} // namespace

Result<std::vector<Person>> contacts_in_state(const Messenger& messenger, ContactState state) {
    return read(messenger, "contacts",
                [&](MessengerState& messenger, sqlite::Connection& db) -> Result<std::vector<Person>> {
                    const auto sql = ContactRow::select_sql() + " WHERE state = ? ORDER BY addedAt" +
                                     (state == ContactState::Request ? " DESC" : "");
                    std::vector<Person> people;
                    for (const auto& contact : TRY(db.all<ContactRow>(sql, word_of(state))))
                        people.push_back(TRY(load_person(messenger, db, contact)));
                    return state == ContactState::Active ? sorted_by_name(std::move(people)) : people;
                });
}

std::optional<Person> person(const Messenger& messenger, std::string_view account) {
    return read(messenger, "a contact",
                [&](MessengerState& messenger, sqlite::Connection& db) -> Result<std::optional<Person>> {
                    auto contact = TRY(ContactRow::get(db, account));
                    if (!contact)
                        return std::nullopt;
                    return TRY(load_person(messenger, db, *contact));
                })
        .value_or(std::nullopt);
}

std::optional<std::string> safety_number(const Messenger& messenger, std::string_view account) {
    return read(messenger, "a contact's key",
                [&](MessengerState& messenger, sqlite::Connection& db) -> Result<std::optional<std::string>> {
                    const auto contact = TRY(ContactRow::get(db, account));
                    if (!contact)
                        return std::nullopt;
                    return velmo::safety_number(messenger.identity.x25519_public(), contact->ik);
                })
        .value_or(std::nullopt);
}

bool is_online(const Messenger& messenger, std::string_view account) {
    return messenger.state().presence.is_online(account);
}

std::optional<PeerStatus> status_of(const Messenger& messenger, std::string_view account) {
    return messenger.state().presence.status_of(account);
}

std::optional<std::string> own_contact_link(const Messenger& messenger) {
    const auto intro =
        read(messenger, "the contact link", [](MessengerState&, sqlite::Connection& db) -> Result<Bytes> {
            return TRY(Store::get_meta(db, "intro")).value_or(Bytes());
        });
    ContactLink link{.account = messenger.account(), .key = messenger.state().identity.x25519_public()};
    if (!intro || intro->size() != link.intro.size())
        return std::nullopt;
    std::ranges::copy(*intro, link.intro.begin());
    return format_contact_link(link, messenger.state().host);
}

OneTimeLink one_time_link(const Messenger& messenger, std::string_view text) {
    const auto link = parse_contact_link(text);
    if (!link || link->account != messenger.account())
        return OneTimeLink::RanOut;
    const auto passes = read(messenger, "one-time links", [](MessengerState&, sqlite::Connection& db) {
                            return Result<std::vector<contacts::Pass>>(contacts::load_passes(db));
                        }).value_or(std::vector<contacts::Pass>());
    const auto pass = std::ranges::find(passes, b64url(link->intro), &contacts::Pass::intro);
    if (pass != passes.end() && pass->used)
        return OneTimeLink::Used;
    return pass != passes.end() && now_ms() < pass->until ? OneTimeLink::Open : OneTimeLink::RanOut;
}

} // namespace velmo::views
