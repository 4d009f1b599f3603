#include "rtc/call_messages.h"

#include "core/clusters.h"
#include "core/record_reader.h"
#include "core/record_writer.h"
#include "core/utf8.h"

namespace velmo {

using namespace rtc::call_message;

template <>
inline constexpr auto fields<Chat> =
    std::tuple{Field{"id", &Chat::id}, Field{"text", &Chat::text}, Field{"ts", &Chat::ts}};
template <> inline constexpr auto fields<Screen> = std::tuple{Field{"on", &Screen::on}};
template <> inline constexpr auto fields<Watch> = std::tuple{Field{"on", &Watch::on}};
template <> inline constexpr auto fields<Caps> = std::tuple{Field{"music", &Caps::music}};
template <>
inline constexpr auto fields<Music> = std::tuple{Field{"on", &Music::on}, Field{"app", &Music::app}};
template <> inline constexpr auto fields<Mic> = std::tuple{Field{"on", &Mic::on}};
template <>
inline constexpr auto fields<Caption> =
    std::tuple{Field{"n", &Caption::n}, Field{"text", &Caption::text}, Field{"final", &Caption::final}};
template <>
inline constexpr auto fields<Who> =
    std::tuple{Field{"name", &Who::name}, Field{"pub", &Who::pub}, Field{"sig", &Who::sig}};
template <>
inline constexpr auto fields<FileMeta> = std::tuple{
    Field{"seq", &FileMeta::seq},       Field{"id", &FileMeta::id},     Field{"kind", &FileMeta::kind},
    Field{"name", &FileMeta::name},     Field{"mime", &FileMeta::mime}, Field{"size", &FileMeta::size},
    Field{"chunks", &FileMeta::chunks},
};

namespace rtc {
namespace {

template <class Message> inline constexpr std::string_view tag = "";
template <> inline constexpr std::string_view tag<Chat> = "chat";
template <> inline constexpr std::string_view tag<Screen> = "screen";
template <> inline constexpr std::string_view tag<Watch> = "watch";
template <> inline constexpr std::string_view tag<Caps> = "caps";
template <> inline constexpr std::string_view tag<Music> = "music";
template <> inline constexpr std::string_view tag<Mic> = "mic";
template <> inline constexpr std::string_view tag<Caption> = "caption";
template <> inline constexpr std::string_view tag<Who> = "who";
template <> inline constexpr std::string_view tag<FileMeta> = "file-meta";

/// Reads the message if it is of this type.
template <class Message> bool read_as(std::string_view type, std::string_view text, CallMessage& message) {
    if (type != tag<Message>)
        return false;
    Message read;
    if (read_record(text, read))
        message = std::move(read);
    return true;
}

template <class... Messages>
CallMessage read_any(std::string_view type, std::string_view text,
                     const std::variant<std::monostate, Messages...>&) {
    CallMessage message;
    (read_as<Messages>(type, text, message) || ...);
    return message;
}

} // namespace

CallMessage read_call_message(ByteView json) {
    const auto object = json::parse_object(text_of(json));
    const auto type = object ? object->text("t") : std::nullopt;
    return type ? read_any(*type, text_of(json), CallMessage()) : CallMessage();
}

std::string write_call_message(const CallMessage& message) {
    return std::visit(
        []<class Message>(const Message& content) {
            if constexpr (std::is_same_v<Message, std::monostate>) {
                return std::string("{}");
            } else {
                const auto record = write_record<RecordForm::Wire>(content);
                std::string text = R"({"t":")";
                return text.append(tag<Message>).append(record == "{}" ? "\"" : "\",").append(record, 1);
            }
        },
        message);
}

std::string caption_tail(std::string_view caption) {
    auto start = caption.size();
    for (int i = 0; i < 300 && start > 0; ++i)
        utf8::take_back(caption, start);
    return std::string(caption.substr(text::boundary_from(caption, start)));
}

} // namespace rtc
} // namespace velmo
