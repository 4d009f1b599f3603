#pragma once
#include "rtc/files_in.h"
#include "rtc/peer_link.h"

#include <atomic>
#include <deque>

namespace velmo::rtc {

/// A file that we are sending to the people in a call. It is read separately for each of them, on the threads
/// for slow work.
class SentFile {
public:
    /// `listener` is told on these threads whether anybody has received all of it, once nobody needs it any
    /// more.
    SentFile(CallFile file, File content, std::string own_id, CallListener listener)
        : m_file(std::move(file)), m_content(std::move(content)), m_own_id(std::move(own_id)),
          m_listener(std::move(listener)) {}
    SentFile(const SentFile&) = delete;
    SentFile& operator=(const SentFile&) = delete;
    ~SentFile();

    const CallFile& file() const { return m_file; }
    std::uint32_t piece_count() const;
    /// Returns nothing if the file can't be read up to its stated size.
    std::optional<Bytes> piece(std::uint8_t number, std::uint32_t index) const;
    /// Somebody was sent the last piece.
    void mark_arrived() { m_has_arrived = true; }
    void report_failure() const { m_listener(call_report::FileFailed{m_own_id, m_file.id}); }

private:
    const CallFile m_file;
    const File m_content;
    const std::string m_own_id;
    const CallListener m_listener;
    std::atomic<bool> m_has_arrived = false;
};

/// The files on their way to one person, one after the other, as fast as the line takes them. While people
/// talk, their voices go first.
class FilesOut : public OnStrand<FilesOut> {
public:
    static constexpr int channel = 1; ///< of the link

    explicit FilesOut(const boost::asio::any_io_executor& workers)
        : OnStrand(boost::asio::make_strand(workers)), m_pause(m_strand) {}

    /// The files that are sent from now on take this link. Until then there is nobody to send them to.
    void begin(std::weak_ptr<PeerLink> link);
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

    std::atomic<bool> m_is_held_back = false;

    // On the strand:
    std::weak_ptr<PeerLink> m_link;
    std::deque<Outgoing> m_queue;
    Timer m_pause; ///< until the next piece, when they are held back
    bool m_is_pausing = false;
};

} // namespace velmo::rtc
