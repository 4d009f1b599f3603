#include "rtc/files_out.h"

#include "core/log.h"

#include <algorithm>
#include <unistd.h>

namespace velmo::rtc {
namespace {

/// How much of a file may be queued in memory.
constexpr std::size_t most_waiting = 1 << 20;
/// The same while people are talking, and how long to pause after each piece. The library uses one thread for
/// everything: without these pauses, voices would wait there for half a second.
constexpr std::size_t few_waiting = 32 << 10;
constexpr auto rest = std::chrono::milliseconds(4);

} // namespace

SentFile::~SentFile() {
    if (m_has_arrived)
        m_listener(call_report::FileComplete{m_own_id, m_file});
    else
        report_failure();
}

std::uint32_t SentFile::piece_count() const {
    return static_cast<std::uint32_t>((m_file.size + FilesIn::piece_size - 1) / FilesIn::piece_size);
}

std::optional<Bytes> SentFile::piece(std::uint8_t number, std::uint32_t index) const {
    const auto position = std::uint64_t{index} * FilesIn::piece_size;
    const auto size = std::min<std::uint64_t>(FilesIn::piece_size, m_file.size - position);
    Bytes frame{number, std::uint8_t(index >> 24), std::uint8_t(index >> 16), std::uint8_t(index >> 8),
                std::uint8_t(index)};
    const auto header = frame.size();
    frame.resize(header + size);
    for (std::size_t read = 0; read < size;) {
        const auto count = ::pread(::fileno(m_content.get()), frame.data() + header + read, size - read,
                                   static_cast<off_t>(position + read));
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return std::nullopt;
        read += static_cast<std::size_t>(count);
    }
    return frame;
}

void FilesOut::begin(std::weak_ptr<PeerLink> link) {
    post([link = std::move(link)](FilesOut& files) mutable { files.m_link = std::move(link); });
}

void FilesOut::send(std::shared_ptr<SentFile> file, std::uint8_t number) {
    post([file = std::move(file), number](FilesOut& files) mutable {
        if (files.m_link.expired())
            return;
        files.m_queue.push_back({std::move(file), number});
        files.pump();
    });
}

void FilesOut::go_on() { post(&FilesOut::pump); }

void FilesOut::pump() {
    while (!m_queue.empty()) {
        const auto link = m_link.lock();
        if (!link || m_is_pausing || link->waiting(channel) >= (m_is_held_back ? few_waiting : most_waiting))
            return;
        auto& [file, number, next] = m_queue.front();
        if (next < file->piece_count()) {
            if (auto frame = file->piece(number, next++)) {
                link->send(channel, {std::move(*frame)});
                if (m_is_held_back)
                    return pause();
                continue;
            }
            log::warn("velmo_rtc::call", "call: a file to send got shorter, or can't be read any more");
            file->report_failure();
        } else {
            file->mark_arrived();
        }
        m_queue.pop_front();
    }
}

void FilesOut::pause() {
    m_is_pausing = true;
    run_after(m_pause, rest, [](FilesOut& files) {
        files.m_is_pausing = false;
        files.pump();
    });
}

} // namespace velmo::rtc
