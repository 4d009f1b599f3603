#pragma once
#include "rtc/call_room.h"
#include "rtc/files_in.h"
#include "rtc/files_out.h"

namespace velmo::rtc {

/// The files that people in a direct call send each other.
///
/// Must be used on the strand of the call, which is also where both listeners are called.
class CallFiles : public OnStrand<CallFiles> {
public:
    /// `announce` tells the others about a file that is about to be sent.
    using Announce = std::function<void(const call_message::FileMeta&)>;

    CallFiles(Strand strand, const CallSetup& setup, std::shared_ptr<CallRoom> room, CallListener report,
              Announce announce);
    void end() { m_ended = true; }

    /// Sends a file to everybody who is in the call.
    void send(CallFile file);
    /// Somebody is being connected. Returns the channel for files.
    ChannelSpec meet(const std::string& peer);
    /// They are in the call, and get the files that are sent from now on.
    void begin(const std::string& peer, const std::shared_ptr<PeerLink>& link);
    void part(const std::string& peer);
    /// Somebody announces a file.
    void receive(const std::string& peer, const call_message::FileMeta& file);
    /// Slows files down while somebody is talking. Otherwise, voices would arrive late and with gaps.
    void give_way_to_voices(const call_report::Levels& levels);

private:
    struct Person {
        std::shared_ptr<FilesIn> in;
        std::shared_ptr<FilesOut> out;
    };

    void send(const std::shared_ptr<SentFile>& file);
    CallListener later_report();

    const boost::asio::any_io_executor m_workers;
    const Strand m_opening; ///< keeps files in order
    const std::filesystem::path m_folder;
    const std::shared_ptr<CallRoom> m_room;
    const CallListener m_report;
    const Announce m_announce;

    std::map<std::string, Person> m_people;
    std::uint8_t m_next_number = 0; ///< carried by a file's pieces
    int m_count = 0;                ///< sent by anybody in this call
    bool m_told_of_too_many = false;
    Timer::time_point m_last_words; ///< when somebody last spoke
};

} // namespace velmo::rtc
