#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/outgoing.h"
#include "messenger/files.h"
#include "messenger/limits.h"
#include "messenger/operations/writing.h"
#include "messenger/records/names.h"
#include "messenger/transfers/file_sending.h"

#include <algorithm>

/// Forwarding messages.
namespace velmo {
namespace {

constexpr std::string_view nobody_known = "Someone";

struct Item {
    MessageRow message;
    std::optional<FileRow> file;
    std::string author; ///< the name of the original author
};

/// The name they use themselves, so that others don't learn what the user calls them.
sqlite::Result<std::string> author_of(sqlite::Connection& db, const MessageRow& message) {
    if (message.fwd && !message.fwd->empty())
        return *message.fwd;
    const auto name =
        message.author.empty() ? settings::text(db, "name") : TRY(names::announced_name(db, message.author));
    return name.empty() ? std::string(nobody_known) : text::clip(name, longest_name);
}

/// The messages among these that can be forwarded, with the oldest first.
sqlite::Result<std::vector<Item>> collect(sqlite::Connection& db, const std::vector<std::string>& messages) {
    std::vector<Item> items;
    for (const auto& id : messages) {
        auto message = TRY(MessageRow::get(db, id));
        if (!message || conversation_kind(message->conv) == ChatKind::Secret ||
            !traits_of(message->type).can_be_forwarded)
            continue;
        auto file = message->file_id ? TRY(FileRow::get(db, *message->file_id)) : std::nullopt;
        if (message->type == MessageKind::File && !file)
            continue;
        auto author = TRY(author_of(db, *message));
        items.push_back({std::move(*message), std::move(file), std::move(author)});
    }
    std::ranges::sort(items, {}, [](const Item& item) { return std::tie(item.message.ts, item.message.id); });
    return items;
}

Result<> send_text_on(MessengerState& state, const std::string& conversation, const Item& item) {
    auto envelope = state.envelope(EnvelopeType::Text);
    envelope.conv = conversation;
    envelope.text = item.message.text;
    envelope.fwd = item.author;
    TRY(state.store->write(
        [&](sqlite::Connection& db) { return outgoing::store(state, db, envelope, MessageKind::Text); }));
    outgoing::announce(state, conversation);
    return {};
}

awaitable<bool> send_on(std::shared_ptr<MessengerState> state, std::string conversation, Item item) {
    if (item.file)
        co_return (co_await sending::forward(state, conversation, std::move(*item.file),
                                             {.text = item.message.text.value_or(std::string())},
                                             std::move(item.author), state->timestamp()))
            .has_value();
    co_return (co_await on(state->turns(), [&] {
        return send_text_on(*state, conversation, item);
    })).has_value();
}

awaitable<bool> comment_on(std::shared_ptr<MessengerState> state, std::string conversation,
                           std::string comment) {
    const Draft draft{.text = std::move(comment)};
    co_return (co_await on(state->turns(), [&] {
        return send_text(*state, conversation, draft);
    })).has_value();
}

awaitable<Result<operations::Forwarded>> forward(std::shared_ptr<MessengerState> state,
                                                 std::vector<std::string> messages,
                                                 std::vector<std::string> conversations,
                                                 std::string comment) {
    const auto items = state->store->read([&](sqlite::Connection& db) { return collect(db, messages); });
    if (!items)
        co_return std::unexpected(MessengerError(items.error()));
    comment = text::trim(comment);
    operations::Forwarded result;
    for (const auto& conversation : conversations) {
        const auto wanted = messages.size() + !comment.empty();
        std::size_t sent = 0;
        if (conversation_kind(conversation) != ChatKind::Secret) {
            if (!comment.empty())
                sent += co_await comment_on(state, conversation, comment);
            for (const auto& item : *items)
                sent += co_await send_on(state, conversation, item);
        }
        result.sent += sent;
        result.failed += wanted - sent;
    }
    co_return result;
}

} // namespace

Operation<operations::Forwarded> operations::forward(Messenger& messenger, std::vector<std::string> messages,
                                                     std::vector<std::string> conversations,
                                                     std::string comment) {
    return before_the_end(messenger.state(), velmo::forward, std::move(messages), std::move(conversations),
                          std::move(comment));
}

} // namespace velmo
