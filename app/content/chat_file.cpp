#include "app/content/chat_file.h"

#include "platform/desktop/pictures.h"

namespace velmo {

ChatFile::Place ChatFile::place() const {
    switch (view().state) {
    case FileState::Complete:
    case FileState::Saved:
        return Place::Here;
    case FileState::Transferring:
    case FileState::Uploading:
        return Place::Underway;
    case FileState::Remote:
    case FileState::Failed:
        // The user's own file can only fail while it is being read in, so nobody else has it either.
        return message->mine ? Place::Nowhere : Place::WithOthers;
    case FileState::Deleted:
        return Place::Nowhere;
    }
    return Place::Nowhere;
}

bool ChatFile::tells_holders() const {
    constexpr std::int64_t smallest = 2048;
    const FileKind kind = view().kind;
    return message->mine && !has_failed() && view().size > smallest && kind != FileKind::Sticker &&
           kind != FileKind::Voice && kind != FileKind::Round;
}

QImage ChatFile::small_picture() const {
    return view().thumb ? pictures::read_small(*view().thumb) : QImage();
}

std::optional<QSize> ChatFile::picture_size() const {
    return view().thumb ? pictures::size_of(*view().thumb) : std::nullopt;
}

double ChatFile::picture_shape() const {
    const auto size = picture_size();
    return size ? double(size->height()) / size->width() : 0.75;
}

} // namespace velmo
