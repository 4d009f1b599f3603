#include "messenger/intake/arrival.h"

#include "core/envelope.h"
#include "core/sealing.h"

namespace velmo {

std::optional<Arrival> open(const Identity& recipient, link_event::Message message) {
    if (message.from.empty()) // an empty author stands for the user
        return std::nullopt;
    const auto key = claimed_sender_key(message.body);
    auto content = open_message(message.body, recipient, message.from, std::nullopt);
    if (!key || !content)
        return std::nullopt;
    Arrival arrival{.sender = std::move(message.from),
                    .key = *key,
                    .kind = std::move(message.kind),
                    .mid = std::move(message.mid),
                    .ts = message.ts,
                    .content = std::move(*content)};
    if (auto envelope = Envelope::from_json(arrival.content))
        arrival.envelope = std::move(*envelope);
    return arrival;
}

} // namespace velmo
