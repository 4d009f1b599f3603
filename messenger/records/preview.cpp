#include "core/file_names.h"
#include "core/text.h"
#include "messenger/records/message_rows.h"

namespace velmo::messages {
namespace {

constexpr std::size_t longest_question = 116;

std::string preview_of_file(const FileRow& file) {
    switch (file.kind) {
    case FileKind::Sticker:
        return file.sticker_emoji ? *file.sticker_emoji + " Sticker" : "Sticker";
    case FileKind::Image:
        return "Photo";
    case FileKind::Voice:
        return "Voice note";
    case FileKind::Round:
        return "Video message";
    case FileKind::File:
    case FileKind::StickerSet:
        break;
    }
    return shown_file_name(file.name);
}

} // namespace

std::string preview(const MessageRow& message, const std::optional<FileRow>& file) {
    const auto text = message.text.value_or(std::string());
    switch (message.type) {
    case MessageKind::File:
        return file ? preview_of_file(*file) : "File";
    case MessageKind::Poll:
        return "📊 " + text::clip(text, longest_question);
    case MessageKind::Text:
    case MessageKind::System:
    case MessageKind::Call:
    case MessageKind::Other:
        break;
    }
    return text::clip(text, longest_preview);
}

} // namespace velmo::messages
