#include "core/text.h"
#include "messenger/records/messages.h"

namespace velmo::messages {
namespace {

constexpr std::size_t longest_preview = 120;
constexpr std::size_t longest_question = 116;

std::string preview_of_file(const FileRow& file) {
    if (file.kind == "sticker")
        return file.sticker_emoji ? *file.sticker_emoji + " Sticker" : "Sticker";
    if (file.kind == "image")
        return "Photo";
    if (file.kind == "voice")
        return "Voice note";
    if (file.kind == "round")
        return "Video message";
    return file.name;
}

} // namespace

std::string preview(const MessageRow& message, const std::optional<FileRow>& file) {
    if (message.type == "file")
        return file ? preview_of_file(*file) : "File";
    const auto text = message.text.value_or(std::string());
    if (message.type == "poll")
        return "📊 " + text::clip(text, longest_question);
    return text::clip(text, longest_preview);
}

} // namespace velmo::messages
