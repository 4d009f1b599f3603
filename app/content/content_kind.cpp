#include "app/content/content_kind.h"

namespace velmo {

namespace {

Content::Kind kind_of(const FileView& file) {
    if (file.kind == FileKind::Image)
        return Content::Picture;
    if (file.kind == FileKind::Sticker)
        return Content::Sticker;
    return file.kind == FileKind::Voice ? Content::Voice : Content::File;
}

} // namespace

Content::Kind Content::of(const MessageEntry& message) {
    switch (message.kind) {
    case MessageKind::Poll:
        return message.poll ? Poll : Text;
    case MessageKind::Text:
    case MessageKind::System:
    case MessageKind::Call:
        return Text;
    case MessageKind::File:
        return message.file ? kind_of(*message.file) : File;
    case MessageKind::Other:
        return Unknown;
    }
    return Unknown;
}

} // namespace velmo
