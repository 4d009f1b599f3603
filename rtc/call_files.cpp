#include "rtc/call_files.h"

#include <algorithm>

namespace velmo::rtc {

CallFiles::CallFiles(Strand strand, const CallSetup& setup, std::shared_ptr<CallRoom> room,
                     CallListener report, Announce announce)
    : OnStrand(std::move(strand)), m_workers(setup.workers ? setup.workers : m_strand.get_inner_executor()),
      m_opening(boost::asio::make_strand(m_workers)), m_folder(setup.files), m_room(std::move(room)),
      m_report(std::move(report)), m_announce(std::move(announce)) {}

/// For reports from other threads.
CallListener CallFiles::later_report() {
    return [weak = weak_from_this()](CallReport report) {
        if (const auto self = weak.lock())
            self->post([report = std::move(report)](CallFiles& files) mutable {
                files.m_report(std::move(report));
            });
    };
}

ChannelSpec CallFiles::meet(const std::string& peer) {
    const auto& person = m_people[peer] = {
        std::make_shared<FilesIn>(m_workers, peer, m_folder, later_report()),
        std::make_shared<FilesOut>(m_workers),
    };
    return {"bulk", FilesOut::channel,
            [in = std::weak_ptr(person.in), out = std::weak_ptr(person.out)](PeerEvent event) {
                auto* message = std::get_if<peer_event::Message>(&event);
                if (const auto files = in.lock(); files && message)
                    files->receive(std::move(message->content));
                if (const auto files = out.lock();
                    files && std::holds_alternative<peer_event::Drained>(event))
                    files->go_on();
            }};
}

void CallFiles::begin(const std::string& peer, const std::shared_ptr<PeerLink>& link) {
    m_people.at(peer).out->begin(link);
}

void CallFiles::part(const std::string& peer) {
    if (const auto gone = m_people.extract(peer); !gone.empty())
        gone.mapped().in->close();
}

/// Opening a file may take a while.
void CallFiles::send(CallFile file) {
    boost::asio::post(m_opening, [self = shared_from_this(), file = std::move(file)]() mutable {
        File content(std::fopen(file.path.c_str(), "rbe"));
        self->post([file = std::move(file), content = std::move(content)](CallFiles& files) mutable {
            const auto& own_id = files.m_room->own_id();
            if (content)
                files.send(std::make_shared<SentFile>(std::move(file), std::move(content), own_id,
                                                      files.later_report()));
            else
                files.m_report(call_report::FileFailed{own_id, file.id});
        });
    });
}

void CallFiles::send(const std::shared_ptr<SentFile>& sent) {
    const auto& file = sent->file();
    const auto number = m_next_number++;
    ++m_count;
    m_announce({number, file.id, file.kind, file.name, file.mime, static_cast<std::int64_t>(file.size),
                sent->piece_count()});
    for (const auto& [peer, person] : m_people)
        person.out->send(sent, number);
    m_report(call_report::FileOffered{m_room->own_id(), file});
}

void CallFiles::receive(const std::string& peer, const call_message::FileMeta& file) {
    const auto& in = m_people.at(peer).in;
    if (m_count < most_files) {
        ++m_count;
        return in->announce(file);
    }
    in->refuse(file);
    if (!std::exchange(m_told_of_too_many, true))
        m_report(call_report::Notice{"files_full", {}});
}

void CallFiles::give_way_to_voices(const call_report::Levels& levels) {
    constexpr float talking = 0.4F;
    constexpr auto longest_pause = std::chrono::seconds(5); // between two sentences
    const auto now = Timer::clock_type::now();
    if (levels.own >= talking ||
        std::ranges::any_of(levels.peers, [](const auto& peer) { return peer.second >= talking; }))
        m_last_words = now;
    for (const auto& [peer, person] : m_people)
        person.out->hold_back(now - m_last_words < longest_pause);
}

} // namespace velmo::rtc
