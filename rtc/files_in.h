#pragma once
#include "rtc/call_messages.h"
#include "rtc/call_report.h"
#include "rtc/on_strand.h"

#include <atomic>
#include <cstdio>
#include <functional>
#include <map>
#include <memory>

namespace velmo::rtc {

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

/// The files that one person in a call is sending us. They are announced on one channel and sent in pieces on
/// another, so the pieces may arrive first. Files are written on separate threads, which may be slow.
class FilesIn : public OnStrand<FilesIn> {
public:
    /// The size of all pieces except the last one of a file.
    static constexpr std::size_t piece_size = 16'384;

    FilesIn(const boost::asio::any_io_executor& workers, std::string peer, std::filesystem::path folder,
            CallListener listener)
        : OnStrand(boost::asio::make_strand(workers)), m_peer(std::move(peer)), m_folder(std::move(folder)),
          m_listener(std::move(listener)) {}

    void announce(call_message::FileMeta meta) { announce(std::move(meta), true); }
    /// Ignores an announced file: its pieces are dropped, and nothing is reported.
    void refuse(call_message::FileMeta meta) { announce(std::move(meta), false); }
    /// Keeps at most 64 MiB that haven't been written yet. Files that lose pieces because of that have
    /// failed.
    void receive(Bytes frame);
    /// The sender has left: deletes all incomplete files.
    void close();

private:
    struct Incoming {
        std::string id;                         ///< empty until the file is announced
        CallFile file{};                        ///< empty until the file is announced
        File target{};                          ///< nothing: this file isn't wanted
        std::map<std::uint32_t, Bytes> early{}; ///< pieces that arrived before the announcement
        std::vector<bool> written{};
        std::size_t written_count = 0;
        double reported = 0;
        bool lost = false; ///< a piece had to be dropped because the memory limit was reached
    };
    using Files = std::map<std::uint8_t, Incoming>;

    void announce(call_message::FileMeta meta, bool wanted);
    void on(const call_message::FileMeta& meta, bool wanted);
    void on(Bytes frame);
    bool open(Incoming& incoming, const call_message::FileMeta& meta);
    void write(Incoming& incoming, std::uint32_t index, ByteView content);
    void finish_if_complete(Files::iterator file);
    void abandon(Incoming& incoming);

    const std::string m_peer;
    const std::filesystem::path m_folder;
    const CallListener m_listener;
    std::atomic<std::size_t> m_held = 0; ///< memory used by pieces that haven't been written yet
    Files m_files; ///< only accessed on the strand; by the number that their pieces carry
};

} // namespace velmo::rtc
