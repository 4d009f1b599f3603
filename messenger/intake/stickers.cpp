#include "core/ids.h"
#include "messenger/engine/sending.h"
#include "messenger/intake/handlers.h"
#include "messenger/stickers/exchange.h"
#include "messenger/stickers/pack.h"

#include <algorithm>

/// Questions and answers between people about sticker sets that one of them is missing.
namespace velmo {
namespace {

bool is_acceptable(const FileRef& file) {
    return is_plain_id(file.id) && file.kind == "stickers" && file.size > 0 &&
           std::cmp_less_equal(file.size, stickers::largest_pack);
}

} // namespace

sqlite::Result<bool> incoming::sticker_request(const Incoming& in) {
    const auto& set = in.envelope.target;
    if (!set || !in.envelope.conv || !sticker_set_id_ok(*set) || !TRY(stickers::find(in.db, *set)) ||
        !TRY(is_recipient(in.db, *in.envelope.conv, in.sender)))
        return false;
    in.after.then([set = *set, conversation = *in.envelope.conv, asker = in.sender](MessengerState& state) {
        stickers::offer(state, set, conversation, asker);
    });
    return false;
}

sqlite::Result<bool> incoming::sticker_offer(const Incoming& in) {
    if (in.envelope.target && in.envelope.file && is_acceptable(*in.envelope.file) &&
        !TRY(FileRow::get(in.db, in.envelope.file->id)))
        in.after.then([set = *in.envelope.target, file = *in.envelope.file, holder = in.sender](
                          MessengerState& state) { stickers::fetch(state, set, file, holder); });
    return false;
}

} // namespace velmo
