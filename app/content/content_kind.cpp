#include "app/content/content_kind.h"

namespace velmo {

Content::Kind Content::of(const MessageEntry& message) {
    switch (message.kind) {
    case MessageKind::Text:
    case MessageKind::Poll:
    case MessageKind::System:
    case MessageKind::Call:
        return Text;
    case MessageKind::File:
    case MessageKind::Other:
        return Unknown;
    }
    return Unknown;
}

} // namespace velmo
