#include "messenger/intake/notification.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/notification_text.h"
#include "core/text.h"
#include "messenger/engine/account_settings.h"
#include "messenger/intake/access.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/names.h"
#include "messenger/records/sent_ids.h"

#include <fmt/format.h>

namespace velmo {
namespace {

/// What the account's data contributes to a notification.
struct Context {
    std::string name;                 ///< the sender's name; may be empty
    std::optional<std::string> group; ///< the group's title
    bool invitation = false;          ///< the user was invited to the group and hasn't answered
    bool answers_user = false;
    bool request = false; ///< somebody waits for the user's answer
};

sqlite::Result<Context> read_context(const Incoming& in) {
    const auto& envelope = in.envelope;
    Context context;
    context.name = TRY(names::display_name(in.db, in.sender));
    const auto contact = TRY(ContactRow::get(in.db, in.sender));
    context.request =
        envelope.type == EnvelopeType::ContactRequest && (!contact || contact->state != ContactState::Active);
    if (!envelope.conv)
        return context;
    if (auto conversation = TRY(ConversationRow::get(in.db, *envelope.conv))) {
        context.invitation = conversation->invite;
        if (conversation->kind == ChatKind::Group)
            context.group = std::move(conversation->title);
    }
    if (envelope.reply) {
        const auto answered = TRY(MessageRow::get(in.db, *envelope.reply));
        context.answers_user = answered && answered->author.empty() && answered->conv == envelope.conv;
    }
    return context;
}

/// Whether the user knows the sender, be it as a contact or only from a group.
sqlite::Result<bool> is_known(const Incoming& in) {
    const auto contact = TRY(ContactRow::get(in.db, in.sender));
    if (contact && (contact->state == ContactState::Active || contact->state == ContactState::Blocked))
        return contact->state == ContactState::Active;
    return TRY(conversations::shares_group(in.db, in.sender));
}

std::string content_of_message(const Envelope& envelope, MessageKind kind) {
    switch (kind) {
    case MessageKind::Text:
        return envelope.poll ? "📊 " + envelope.poll->q : envelope.text.value_or(std::string());
    case MessageKind::File:
        return notification_preview(envelope.file, envelope.text);
    case MessageKind::Poll:
    case MessageKind::System:
    case MessageKind::Call:
    case MessageKind::Other:
        break;
    }
    return "New message";
}

std::string whole_content(const Envelope& envelope, const Context& context) {
    if (const auto kind = traits_of(envelope.type).message)
        return content_of_message(envelope, *kind);
    switch (envelope.type) {
    case EnvelopeType::ContactRequest:
        return context.request ? "Wants to add you as a contact" : "Accepted your contact request";
    case EnvelopeType::ContactAccept:
        return "Accepted your contact request";
    case EnvelopeType::Conv:
        return fmt::format("{} you to {}", context.invitation ? "Invited" : "Added",
                           envelope.title.value_or("a group"));
    case EnvelopeType::Reaction:
        return fmt::format("Reacted {} to a message", envelope.emoji.value_or(std::string()));
    default:
        return "New message";
    }
}

std::string content_of(const Envelope& envelope, const Context& context) {
    return text::clip(whole_content(envelope, context), messages::longest_preview);
}

/// Why a group message concerns the user; nothing if it doesn't.
std::optional<std::string_view> concern(const Incoming& in, const Context& context) {
    const bool answers = context.answers_user || in.envelope.replies_to == in.own();
    if (!answers && !in.envelope.mentions_account(in.own()))
        return std::nullopt;
    if (in.envelope.everyone == true)
        return "mentioned everyone";
    return answers ? "replied to you" : "mentioned you";
}

std::string group_line(const Incoming& in, const Context& context, std::string_view name, bool in_full) {
    auto content = content_of(in.envelope, context);
    if (in_full && in.envelope.type == EnvelopeType::Conv)
        return content;
    if (const auto tag = concern(in, context))
        return in_full ? fmt::format("{} {}: {}", name, *tag, content) : fmt::format("{} {}", name, *tag);
    return in_full ? fmt::format("{}: {}", name, content) : fmt::format("New message from {}", name);
}

/// Title and body, showing as much as the user allows.
std::pair<std::string, std::string> text_of(const Incoming& in, const Context& context) {
    const auto setting = settings::text(in.db, "notify_preview");
    if (setting == "none")
        return {"velmo", "New message"};
    const bool in_full = setting != "name";
    const auto name =
        text::clip(!context.name.empty() ? context.name : in.envelope.name.value_or("Someone"), longest_name);
    auto title = text::clip(in.envelope.type == EnvelopeType::Conv ? in.envelope.title.value_or(name)
                                                                   : context.group.value_or(name),
                            longest_title);
    if (context.group)
        return {std::move(title), group_line(in, context, name, in_full)};
    return {std::move(title), in_full ? content_of(in.envelope, context) : "New message"};
}

} // namespace

sqlite::Result<std::optional<events::MessageArrived>> notification(const Incoming& in,
                                                                   const std::optional<std::string>& mid) {
    const auto& envelope = in.envelope;
    // Strangers may also send contact requests and invitations.
    const bool is_for_all =
        envelope.type == EnvelopeType::ContactRequest || envelope.type == EnvelopeType::Conv;
    if (!envelope.notifies() || (!is_for_all && !TRY(is_known(in))))
        return std::nullopt;
    const auto context = TRY(read_context(in));
    auto [title, body] = text_of(in, context);
    events::MessageArrived event{
        .open = envelope.conv.value_or(std::string()),
        .message = TRY(sent_ids::find_message(in.db, envelope.id, in.sender)).value_or(envelope.id),
        .sender = in.sender,
        .sender_name = context.name,
        .title = std::move(title),
        .body = std::move(body),
        .server_id = mid,
        .request = context.request || context.invitation,
        .do_not_disturb = false};
    if (event.request)
        event.open.clear();
    else if (!envelope.conv)
        event.open = in.state.direct_conversation(in.sender);
    const auto status = MyStatus::from_json(settings::text(in.db, "status")).at(now_ms());
    event.do_not_disturb = status.state == StatusState::Dnd;
    return event;
}

} // namespace velmo
