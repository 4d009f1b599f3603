#include "core/contact_link.h"
#include "core/room.h"
#include "core/verify.h"

/// A link that was read must stay the same when written and read again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace velmo;
    const auto text = text_of({data, size});
    if (const auto contact = parse_contact_link(text))
        VERIFY(parse_contact_link(format_contact_link(*contact, "localhost")) == contact);
    if (const auto room = parse_room_link(text)) {
        const auto again = parse_room_link(room->url("localhost"));
        VERIFY(again && again->id == room->id && again->server == room->server);
    }
    return 0;
}
