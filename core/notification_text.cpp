#include "core/notification_text.h"

namespace velmo {

namespace {

std::string label_of(const FileRef& file) {
    if (file.kind == "sticker")
        return file.sticker && file.sticker->emoji ? *file.sticker->emoji + " Sticker" : "Sticker";
    if (file.kind == "image")
        return file.mime == "image/gif" ? "GIF" : "📷 Photo";
    if (file.kind == "voice")
        return "🎤 Voice message";
    if (file.kind == "round")
        return "📹 Video message";
    if (file.mime.starts_with("video/"))
        return "🎥 Video";
    return "📎 " + file.name;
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
