#include "messenger/own_account.h"

#include "messenger/engine/account_settings.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/state.h"

namespace velmo::views {

std::string my_name(const Messenger& messenger) { return settings::text(messenger.state(), "name"); }

MyStatus my_status(const Messenger& messenger) { return status::mine(messenger.state()); }

} // namespace velmo::views
