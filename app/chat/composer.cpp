#include "app/chat/composer.h"

#include "app/chat/chat_view.h"

namespace velmo {

void Composer::open(const QString& /*chat*/) {}

void Composer::reply(const ChatItem& /*message*/) {}

void Composer::edit(const ChatItem& /*message*/) {}

bool Composer::escape() { return false; }

} // namespace velmo
