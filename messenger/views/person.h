#pragma once
#include "messenger/contacts.h"
#include "store/rows.h"

namespace velmo {

class MessengerState;

/// A contact as the window shows it. Runs in the caller's transaction.
sqlite::Result<Person> load_person(const MessengerState& state, sqlite::Connection& db,
                                   const ContactRow& contact);

} // namespace velmo
