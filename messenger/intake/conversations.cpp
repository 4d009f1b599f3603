#include "messenger/records/conversations.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"
#include "messenger/limits.h"
#include "messenger/records/gone_chats.h"

#include <algorithm>

/// What others say about a chat, and not in it.
namespace velmo {
namespace {

/// When both sides set it in the same moment, the longer one counts for both.
bool is_newer(const Envelope& settings, std::int64_t timer, const ConversationRow& chat) {
    return std::pair(settings.ts, timer) >
           std::pair(conversations::credible_time(chat.roster_ts), chat.timer);
}

/// A secret chat begins with its timer, and both sides may set it anew.
sqlite::Result<void> secret_chat(const Incoming& in) {
    const auto& id = *in.envelope.conv;
    const auto known = TRY(ConversationRow::get(in.db, id));
    const auto gone = TRY(gone_chats::find(in.db, id));
    if ((!known && gone && in.envelope.ts <= gone->ts) || !conversations::has_credible_time(in.envelope))
        return {};
    auto chat = TRY(open_conversation(in.db, in.own(), id, in.sender));
    if (!chat)
        return {};
    const auto timer = std::clamp<std::int64_t>(in.envelope.timer.value_or(chat->timer), 0, longest_timer);
    const bool changes = known && timer != chat->timer;
    if (known && !is_newer(in.envelope, timer, *chat))
        return {};
    chat->timer = timer;
    chat->roster_ts = in.envelope.ts;
    chat->heard_ts = std::max(chat->heard_ts, in.envelope.ts);
    TRY(chat->upsert(in.db));
    if (changes)
        TRY(conversations::add_system_message(in.db, id, conversations::timer_line(timer)));
    in.after.tell_chat_changed(id);
    return {};
}

} // namespace

sqlite::Result<bool> incoming::conversation(const Incoming& in) {
    if (!in.envelope.conv)
        return false;
    switch (conversation_kind(*in.envelope.conv)) {
    case ChatKind::Group:
        return group_record(in);
    case ChatKind::Secret:
        TRY(secret_chat(in));
        break;
    case ChatKind::Direct:
        break;
    }
    return false;
}

} // namespace velmo
