#include "app/files/file_pictures.h"

namespace velmo {
namespace {

/// Larger files aren't pictures that anybody would view in a chat.
constexpr std::int64_t largest_file = 64 << 20;

} // namespace

FilePictures::FilePictures(const Messenger& messenger)
    : StoredPictures(1, 48 << 20), m_messenger(&messenger) {}

void FilePictures::show(QObject* viewer, const FileView& file, QSize most, Take take) {
    if (file.size > largest_file) {
        forget(viewer);
        return take({});
    }
    StoredPictures::show(
        viewer,
        {.name = QString::fromStdString(file.id),
         .state = QString::fromUtf8(word_of(file.state)),
         .read = [messenger = m_messenger, id = file.id] { return views::file_content(*messenger, id); }},
        most, std::move(take));
}

} // namespace velmo
