#include "messenger/views/person.h"

#include "messenger/engine/state.h"
#include "messenger/records/names.h"

namespace velmo {
sqlite::Result<Person> load_person(const MessengerState& state, sqlite::Connection& db,
                                   const ContactRow& contact) {
    const auto has_photo =
        TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM profilePhoto WHERE account = ?)", contact.account));
    return Person{.account = contact.account,
                  .state = contact.state,
                  .name = contact.name,
                  .display_name = TRY(names::display_name(db, contact.account)),
                  .alias = contact.alias,
                  .added_at = contact.added_at,
                  .online = state.presence.is_online(contact.account),
                  .has_photo = has_photo,
                  .save_files = contact.save_files,
                  .status = state.presence.status_of(contact.account)};
}

} // namespace velmo
