#include "app/chat/chat_find.h"

#include "app/chat/chat_view.h"

namespace velmo {

void ChatFind::refresh() {}

bool ChatFind::close() { return false; }

} // namespace velmo
