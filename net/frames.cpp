#include "net/frames.h"

#include "core/base64url.h"

namespace velmo::net {
namespace {

std::string text_or_empty(const json::Object& frame, std::string_view key) {
    return std::string(frame.text(key).value_or(""));
}

json::Array texts(std::span<const std::string> items) { return {items.begin(), items.end()}; }

ServerFrame read_message(const json::Object& frame) {
    auto from = frame.text("from");
    auto body = frame.text("body").and_then([](auto text) { return b64url_decode(text); });
    if (!from || !body)
        return {};
    return link_event::Message{
        .from = std::string(*from),
        .kind = std::string(frame.text("kind").value_or("msg")),
        .body = std::move(*body),
        .mid = frame.text("mid").transform([](auto text) { return std::string(text); }),
        .ts = frame.integer("ts").value_or(0),
    };
}

ServerFrame read_presence(const json::Object& frame) {
    auto account = frame.text("account");
    if (!account)
        return {};
    return link_event::Presence{std::string(*account), frame.flag("online").value_or(false)};
}

} // namespace

ServerFrame read_server_frame(json::Object frame) {
    auto type = frame.text("t").value_or("");
    if (type == "msg")
        return read_message(frame);
    if (type == "presence")
        return read_presence(frame);
    if (type == "ready")
        return link_event::Ready{account_limits(frame)};
    if (type == "tier")
        return link_event::Limits{account_limits(frame)};
    if (type == "hello" && frame.text("nonce"))
        return Hello{text_or_empty(frame, "nonce")};
    if (type == "hello" || type == "pong")
        return {};
    return link_event::Other{std::move(frame)};
}

AccountLimits account_limits(const json::Object& frame) {
    static const json::Object nothing;
    const auto* limits = frame.object("limits");
    const auto* usage = frame.object("usage");
    limits = limits ? limits : &nothing;
    usage = usage ? usage : &nothing;
    return {
        .account = text_or_empty(frame, "account"),
        .tier = std::string(frame.text("tier").value_or("free")),
        .offline_per_day = limits->integer("offline_per_day"),
        .max_body = limits->integer("max_body").value_or(0),
        .wait_days = limits->integer("wait_days").value_or(0),
        .blobs = limits->flag("blobs").value_or(false),
        .blob_max = limits->integer("blob_max").value_or(0),
        .traffic_included = limits->integer("traffic_included"),
        .offline_today = usage->integer("offline_today").value_or(0),
        .traffic_month = usage->integer("traffic_month").value_or(0),
    };
}

json::Object auth_frame(const StatementProof& proof) {
    return {{"t", "auth"}, {"pub", proof.pub}, {"sig", proof.sig}};
}

json::Object status_frame(bool invisible) { return {{"t", "status"}, {"invisible", invisible}}; }

json::Object watch_frame(std::span<const AccountId> accounts) {
    return {{"t", "watch"}, {"accounts", texts(accounts)}};
}

json::Object ack_frame(std::span<const std::string> mids) { return {{"t", "ack"}, {"mids", texts(mids)}}; }

json::Object send_frame(std::string_view to, std::string_view kind, ByteView sealed,
                        const json::Object& extras) {
    json::Object frame{{"t", "send"}, {"to", to}, {"kind", kind}, {"body", b64url(sealed)}};
    for (const auto& [key, value] : extras.members())
        frame.set(key, value);
    return frame;
}

} // namespace velmo::net
