#include "app/files/send_box.h"

#include "app/files/file_texts.h"
#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "platform/desktop/pictures.h"
#include "platform/file_io.h"

#include <QGuiApplication>

#include <algorithm>

namespace velmo {
namespace {

/// Reading a larger picture takes too long for a preview.
constexpr std::int64_t largest_picture = 40 << 20;

QImage read_picture(const PendingFile& file, QSize room) {
    if (const auto* bytes = std::get_if<std::shared_ptr<const Bytes>>(&file.content))
        return pictures::read(**bytes, room);
    const auto bytes = files::read(std::get<std::filesystem::path>(file.content));
    return bytes && *bytes ? pictures::read(**bytes, room) : QImage();
}

} // namespace

QString SendBox::title() const {
    if (m_files.size() != 1)
        return QStringLiteral("Send %1 Files").arg(m_files.size());
    return shows_picture() ? "Send a Picture" : "Send a File";
}

bool SendBox::may_be_picture(const Entry& entry) {
    return entry.is_picture && is_named_as_picture(entry.file.name) && entry.file.size < largest_picture;
}

void SendBox::add(std::vector<PendingFile> files, bool some_are_missing) {
    for (PendingFile& file : files)
        m_files.push_back({.file = std::move(file), .number = ++m_last_number});
    m_lacks_files = m_lacks_files || some_are_missing;
    show();
    read_next_picture();
}

void SendBox::remove(int row) {
    if (row < 0 || row >= std::ssize(m_files))
        return;
    m_files.erase(m_files.begin() + row);
    if (m_files.empty())
        return cancel();
    show();
    read_next_picture();
}

void SendBox::send() {
    std::vector<PendingFile> files;
    for (Entry& entry : std::exchange(m_files, {}))
        files.push_back(std::move(entry.file));
    if (!files.empty())
        Q_EMIT sent(files, m_caption);
}

/// Reads the previews one at a time, each at the size at which it is shown. The last remaining file is shown
/// larger, so its preview is read again.
void SendBox::read_next_picture() {
    constexpr QSize in_list(48, 48);
    const QSize room = (m_files.size() == 1 ? picture_room : 2 * in_list) * qGuiApp->devicePixelRatio();
    const auto next = std::ranges::find_if(m_files, [room](const Entry& entry) {
        return may_be_picture(entry) && entry.picture_room.width() < room.width();
    });
    if (next == m_files.end() || std::exchange(m_reading, true))
        return;
    in_background(
        this, [file = next->file, room] { return read_picture(file, room); },
        [this, number = next->number, room](const QImage& picture) { take_picture(number, room, picture); });
}

void SendBox::take_picture(int number, QSize room, const QImage& picture) {
    m_reading = false;
    const auto entry = std::ranges::find(m_files, number, &Entry::number);
    if (entry != m_files.end()) {
        entry->picture = picture;
        entry->picture_room = room;
        entry->is_picture = !picture.isNull();
        show();
    }
    read_next_picture();
}

void SendBox::show() {
    std::vector<PendingRow> rows;
    rows.reserve(m_files.size());
    for (const Entry& entry : m_files)
        rows.push_back({.number = entry.number,
                        .name = shown_file_name(entry.file.name),
                        .size = format_size(entry.file.size),
                        .icon = icon_of_file(entry.file.name),
                        .picture = entry.picture});
    m_rows.show(std::move(rows));
    Q_EMIT changed();
}

} // namespace velmo
