#pragma once
#include "selftest/check_list.h"

namespace velmo::selftest {

/// What a Wayland desktop says it can share. No picture is taken, because that would ask the user.
Finding ask_screen_portal();

} // namespace velmo::selftest
