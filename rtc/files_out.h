#pragma once
#include "rtc/files_in.h"
#include "rtc/peer_link.h"

#include <atomic>
#include <deque>

namespace velmo::rtc {

/// A file that is being sent to the people in a call. It is read separately for each of them, on the threads
/// for slow work.
class SentFile {
public:
    /// `ended` is called when nobody needs the file any more, and says whether anybody received all of it.
    /// Returns null if the file can't be read.
    using Ended = std::function<void(const CallFile&, bool arrived)>;
    static std::shared_ptr<SentFile> open(CallFile file, Ended ended);
    SentFile(const SentFile&) = delete;
    SentFile& operator=(const SentFile&) = delete;
    ~SentFile() { m_ended(m_file, m_has_arrived); }

    const CallFile& file() const { return m_file; }
    std::uint32_t piece_count() const;
    /// Returns nothing if the file can't be read up to its stated size.
    std::optional<Bytes> piece(std::uint8_t number, std::uint32_t index) const;
    /// Somebody was sent the last piece.
    void mark_arrived() { m_has_arrived = true; }

private:
    SentFile(CallFile file, File content, Ended ended)
        : m_file(std::move(file)), m_content(std::move(content)), m_ended(std::move(ended)) {}

    const CallFile m_file;
    const File m_content;
    const Ended m_ended;
    std::atomic<bool> m_has_arrived = false;
};

/// The files on their way to one person, one after the other, as fast as the line takes them. While people
/// talk, their voices go first.
class FilesOut : public OnStrand<FilesOut> {
public:
    /// `failed` is called for interrupted files.
    FilesOut(const boost::asio::any_io_executor& workers, std::weak_ptr<PeerLink> link, int channel,
             std::function<void(const CallFile&)> failed)
        : OnStrand(boost::asio::make_strand(workers)), m_link(std::move(link)), m_channel(channel),
          m_failed(std::move(failed)), m_pause(m_strand) {}

    void send(std::shared_ptr<SentFile> file, std::uint8_t number);
    /// Call this whenever the channel has sent everything it had.
    void go_on();
    /// From any thread.
    void hold_back(bool on) { m_is_held_back = on; }

private:
    struct Outgoing {
        std::shared_ptr<SentFile> file;
        std::uint8_t number;
        std::uint32_t next = 0;
    };
    void pump();
    void pause();

    const std::weak_ptr<PeerLink> m_link;
    const int m_channel;
    const std::function<void(const CallFile&)> m_failed;
    std::atomic<bool> m_is_held_back = false;

    // On the strand:
    std::deque<Outgoing> m_queue;
    Timer m_pause; ///< until the next piece, when they are held back
    bool m_is_pausing = false;
};

} // namespace velmo::rtc
