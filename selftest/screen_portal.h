#pragma once
#include "selftest/check_list.h"

namespace velmo::selftest {

/// What a Wayland desktop lets programs share, as it says itself. It would ask the user for a picture, so
/// there is none.
Finding ask_screen_portal();

} // namespace velmo::selftest
