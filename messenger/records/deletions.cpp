#include "core/ids.h"
#include "core/text.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/message_rows.h"
#include "messenger/records/sent_ids.h"

#include <ranges>

namespace velmo::messages {
namespace {

/// One record can delete many messages. Storing it with the mark of each would multiply its size by hundreds.
constexpr int most_copies = 3;

/// Returns true if the deletion's record is stored with the mark.
sqlite::Result<bool> leave_mark(sqlite::Connection& db, const Deletion& deletion, const std::string& id,
                                const std::optional<MessageRow>& message) {
    const auto& group = deletion.conversation;
    if (!message && (!group || conversation_kind(*group) != ChatKind::Group ||
                     text::longer_than(id, longest_id) || !TRY(ConversationRow::get(db, *group))))
        return false;
    TombstoneRow tombstone;
    tombstone.id = TRY(sent_ids::mark_for(db, id, deletion.account));
    tombstone.conv = message ? message->conv : *group;
    tombstone.author = deletion.account;
    tombstone.ts = deletion.ts;
    if (tombstone.conv == group)
        tombstone.keep(deletion.record);
    TRY(tombstone.upsert(db));
    return tombstone.rec.has_value();
}

} // namespace

sqlite::Result<std::set<std::string>> take_back(sqlite::Connection& db, Deletion deletion) {
    std::set<std::string> changed;
    int copies = 0;
    for (const auto& id : deletion.messages | std::views::take(most_ids)) {
        const auto here = TRY(sent_ids::find_message(db, id, deletion.author));
        const auto message = here ? TRY(MessageRow::get(db, *here)) : std::nullopt;
        if (message) {
            TRY(remove(db, *message));
            changed.insert(message->conv);
        }
        copies += TRY(leave_mark(db, deletion, id, message));
        if (copies == most_copies)
            deletion.record.reset();
    }
    for (const auto& conversation : changed)
        TRY(conversations::update_preview(db, conversation));
    return changed;
}

} // namespace velmo::messages
