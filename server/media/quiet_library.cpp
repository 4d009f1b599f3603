#include "server/media/quiet_library.h"

#include <rtc_base/logging.h>

namespace velmo::forwarding {

void quiet_library() { rtc::LogMessage::LogToDebug(rtc::LS_NONE); }

} // namespace velmo::forwarding
