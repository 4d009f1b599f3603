#include "rtc/files_in.h"

#include "core/file_names.h"
#include "core/log.h"
#include "core/text.h"
#include "rtc/signaling.h"

#include <algorithm>
#include <fcntl.h>
#include <ranges>
#include <sys/stat.h>
#include <unistd.h>

namespace velmo::rtc {
namespace {

namespace fs = std::filesystem;

constexpr auto log_target = "velmo_rtc::call";
constexpr std::size_t most_held = 64 << 20;
constexpr std::int64_t largest_file = 1LL << 31;
constexpr std::size_t header_size = 5;

/// The memory used by a piece, which isn't zero even for an empty one.
std::size_t weight(const Bytes& frame) { return frame.size() + 256; }

bool is_sound(const call_message::FileMeta& meta) {
    const auto size = std::max<std::int64_t>(meta.size, 0);
    const auto pieces = (size + std::int64_t{FilesIn::piece_size} - 1) / std::int64_t{FilesIn::piece_size};
    return size <= largest_file && (meta.chunks == pieces || (size == 0 && meta.chunks == 1));
}

/// Leaves some space, because texts must be stored as well.
bool has_room(const fs::path& folder, std::int64_t size) {
    constexpr std::int64_t left_for_others = 64 << 20;
    std::error_code error;
    const auto space = fs::space(folder, error);
    return !error && std::cmp_less(size + left_for_others, space.available);
}

/// Takes no room on the drive yet: it costs nothing to announce a file that never comes.
File create(const fs::path& path) {
    const int descriptor = ::open(path.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
    return File(descriptor < 0 ? nullptr : ::fdopen(descriptor, "wb"));
}

bool write_at(std::FILE* file, std::int64_t position, ByteView content) {
    while (!content.empty()) {
        const auto count = ::pwrite(::fileno(file), content.data(), content.size(), position);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return false;
        position += count;
        content = content.subspan(static_cast<std::size_t>(count));
    }
    return true;
}

bool finish(File file, std::uint64_t size) {
    return ::ftruncate(::fileno(file.get()), static_cast<off_t>(size)) == 0 &&
           ::fsync(::fileno(file.get())) == 0;
}

} // namespace

void FilesIn::announce(call_message::FileMeta meta, bool wanted) {
    post([meta = std::move(meta), wanted](FilesIn& files) { files.on(meta, wanted); });
}

void FilesIn::receive(Bytes frame) {
    if (frame.size() < header_size)
        return;
    if (m_held + weight(frame) > most_held) {
        post([number = frame[0]](FilesIn& files) {
            auto& incoming = files.m_files[number];
            incoming.lost = true;
            files.abandon(incoming);
        });
        return;
    }
    m_held += weight(frame);
    post([frame = std::move(frame)](FilesIn& files) mutable { files.on(std::move(frame)); });
}

void FilesIn::close() {
    post([](FilesIn& files) {
        for (auto& incoming : files.m_files | std::views::values)
            files.abandon(incoming);
        files.m_files.clear();
    });
}

void FilesIn::on(const call_message::FileMeta& meta, bool wanted) {
    const auto number = static_cast<std::uint8_t>(meta.seq);
    const auto found = m_files.try_emplace(number).first;
    auto& incoming = found->second;
    if (incoming.id == meta.id)
        return; // announced twice
    if (!incoming.id.empty()) {
        abandon(incoming);
        incoming = {};
    }
    incoming.id = meta.id;
    const auto early = std::exchange(incoming.early, {});
    if (!wanted || incoming.lost || !open(incoming, meta)) {
        for (const auto& frame : early | std::views::values)
            m_held -= weight(frame);
        return;
    }
    m_listener(call_report::FileOffered{m_peer, incoming.file});
    for (const auto& [index, frame] : early) {
        write(incoming, index, ByteView(frame).subspan(header_size));
        m_held -= weight(frame);
    }
    finish_if_complete(found);
}

/// Each file has its own folder, so that names never collide.
bool FilesIn::open(Incoming& incoming, const call_message::FileMeta& meta) {
    if (m_folder.empty() || !is_sound(meta)) {
        log::debug(log_target, "call: a file from {} refused: {} B in {} chunks", m_peer.substr(0, 4),
                   meta.size, meta.chunks);
        return false;
    }
    const auto folder = m_folder / random_id();
    std::error_code error;
    fs::create_directories(folder, error);
    fs::permissions(m_folder, fs::perms::owner_all, error);
    const auto path = folder / numbered_name(sanitize_file_name(received_file_name(meta.name)));
    const auto size = static_cast<std::uint64_t>(std::max<std::int64_t>(meta.size, 0));
    incoming.file = {meta.id, meta.kind, meta.name, meta.mime, path, size};
    if (has_room(folder, meta.size))
        incoming.target = create(path);
    if (!incoming.target) {
        log::warn(log_target, "call: a file from {}: it can't be stored", m_peer.substr(0, 4));
        fs::remove(folder, error);
        // The sender believes that it was sent, and can't be told otherwise. At least this side shows it.
        m_listener(call_report::FileOffered{m_peer, incoming.file});
        m_listener(call_report::FileFailed{m_peer, meta.id});
        return false;
    }
    incoming.written.resize(static_cast<std::size_t>(meta.chunks));
    return true;
}

void FilesIn::on(Bytes frame) {
    const auto number = frame[0];
    const auto found = m_files.try_emplace(number).first;
    const std::uint32_t index = frame[1] << 24 | frame[2] << 16 | frame[3] << 8 | frame[4];
    const auto size = weight(frame);
    auto& incoming = found->second;
    if (incoming.id.empty() && !incoming.lost) {
        if (!incoming.early.try_emplace(index, std::move(frame)).second)
            m_held -= size;
        return;
    }
    write(incoming, index, ByteView(frame).subspan(header_size));
    m_held -= size;
    finish_if_complete(found);
}

void FilesIn::write(Incoming& incoming, std::uint32_t index, ByteView content) {
    if (!incoming.target || index >= incoming.written.size() || incoming.written[index])
        return;
    // Others may have filled the drive since this one was announced.
    constexpr std::size_t look_every = 256;
    if (incoming.written_count % look_every == 0 && !has_room(incoming.file.path.parent_path(), 0)) {
        log::warn(log_target, "call: a file from {}: the drive is full", m_peer.substr(0, 4));
        return abandon(incoming);
    }
    if (!write_at(incoming.target.get(), std::int64_t{index} * std::int64_t{piece_size}, content)) {
        log::warn(log_target, "call: writing a file: {}", std::generic_category().message(errno));
        abandon(incoming);
        return;
    }
    incoming.written[index] = true;
    const auto progress =
        static_cast<double>(++incoming.written_count) / static_cast<double>(incoming.written.size());
    if (progress >= 1 || progress >= incoming.reported + 0.02) {
        incoming.reported = progress;
        m_listener(call_report::FileProgress{m_peer, incoming.id, progress});
    }
}

void FilesIn::finish_if_complete(Files::iterator file) {
    if (!file->second.target || file->second.written_count < file->second.written.size())
        return;
    auto complete = std::move(m_files.extract(file).mapped());
    if (finish(std::move(complete.target), complete.file.size)) {
        m_listener(call_report::FileComplete{m_peer, std::move(complete.file)});
        return;
    }
    std::error_code error;
    fs::remove(complete.file.path, error);
    m_listener(call_report::FileFailed{m_peer, complete.id});
}

/// The sender continues for a while. The file's number stays reserved, so that the remaining pieces aren't
/// attributed to another file.
void FilesIn::abandon(Incoming& incoming) {
    for (const auto& frame : std::exchange(incoming.early, {}) | std::views::values)
        m_held -= weight(frame);
    if (!std::exchange(incoming.target, nullptr))
        return;
    std::error_code error;
    fs::remove(incoming.file.path, error);
    fs::remove(incoming.file.path.parent_path(), error);
    m_listener(call_report::FileFailed{m_peer, incoming.id});
}

} // namespace velmo::rtc
