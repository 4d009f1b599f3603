#pragma once
#include "rtc/call_messages.h"
#include "rtc/call_report.h"

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/strand.hpp>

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

/// The files that one person in a call sends us. They are announced on one channel and come in pieces on
/// another, so the pieces may be first. All writing happens on threads of its own, which may be slow.
class FilesIn : public std::enable_shared_from_this<FilesIn> {
public:
    using Listener = std::function<void(CallReport)>;
    /// A piece has so many bytes, the last one of a file fewer.
    static constexpr std::size_t piece_size = 16'384;

    FilesIn(const boost::asio::any_io_executor& workers, std::string peer, std::filesystem::path folder,
            Listener listener)
        : m_strand(boost::asio::make_strand(workers)), m_peer(std::move(peer)), m_folder(std::move(folder)),
          m_listener(std::move(listener)) {}

    void announce(call_message::FileMeta meta) { announce(std::move(meta), true); }
    /// Instead: its pieces are dropped, and nobody hears of it.
    void refuse(call_message::FileMeta meta) { announce(std::move(meta), false); }
    /// Keeps no more than 64 MiB of what isn't written yet; the files whose pieces are lost then fail.
    void receive(Bytes frame);
    /// The sender is gone: nothing of what isn't complete stays.
    void close();

private:
    struct Incoming {
        std::string id;                         ///< empty until it is announced
        CallFile file{};                        ///< the same
        File target{};                          ///< none: this file isn't wanted
        std::map<std::uint32_t, Bytes> early{}; ///< pieces that came before the announcement
        std::vector<bool> written{};
        std::size_t written_count = 0;
        double reported = 0;
        bool lost = false; ///< a piece didn't fit into the memory
    };
    using Files = std::map<std::uint8_t, Incoming>;

    template <class Work> void post(Work work);
    void announce(call_message::FileMeta meta, bool wanted);
    void take(const call_message::FileMeta& meta, bool wanted);
    void take(Bytes frame);
    bool open(Incoming& incoming, const call_message::FileMeta& meta);
    void write(Incoming& incoming, std::uint32_t index, ByteView content);
    void finish_if_complete(Files::iterator file);
    void abandon(Incoming& incoming);

    const boost::asio::strand<boost::asio::any_io_executor> m_strand;
    const std::string m_peer;
    const std::filesystem::path m_folder;
    const Listener m_listener;
    std::atomic<std::size_t> m_held = 0; ///< of the memory, by what came and isn't written
    Files m_files;                       ///< on the strand; by the number that their pieces carry
};

} // namespace velmo::rtc
