#include "app/content/content_kind.h"

namespace velmo {

Content::Kind Content::of(const MessageEntry& message) {
    switch (message.kind) {
    case MessageKind::Poll:
        return message.poll ? Poll : Text;
    case MessageKind::Text:
    case MessageKind::System:
    case MessageKind::Call:
        return Text;
    case MessageKind::File:
        return message.file && message.file->kind == FileKind::Image ? Picture : File;
    case MessageKind::Other:
        return Unknown;
    }
    return Unknown;
}

} // namespace velmo
