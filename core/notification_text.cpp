#include "core/notification_text.h"

#include "core/file_names.h"
#include "core/kinds.h"

namespace velmo {

namespace {

std::string label_of(const FileRef& file) {
    switch (kind_of<FileKind>(file.kind)) {
    case FileKind::Sticker:
        return file.sticker && file.sticker->emoji ? *file.sticker->emoji + " Sticker" : "Sticker";
    case FileKind::Image:
        return file.mime == "image/gif" ? "GIF" : "📷 Photo";
    case FileKind::Voice:
        return "🎤 Voice message";
    case FileKind::Round:
        return "📹 Video message";
    case FileKind::File:
    case FileKind::StickerSet:
        break;
    }
    if (file.mime.starts_with("video/"))
        return "🎥 Video";
    return "📎 " + shown_file_name(file.name);
}

} // namespace

std::string notification_preview(const std::optional<FileRef>& file,
                                 const std::optional<std::string>& caption) {
    auto preview = file ? label_of(*file) : "📎 File";
    if (caption && !caption->empty())
        preview.append(" · ").append(*caption);
    return preview;
}

} // namespace velmo
