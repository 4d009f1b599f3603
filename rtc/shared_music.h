#pragma once
#include "rtc/call_link.h"
#include "rtc/call_messages.h"

#include <map>
#include <set>

namespace velmo::rtc {

/// The sound that people in a direct call share. It uses separate links, because it needs a different quality
/// than voices.
class SharedMusic {
public:
    /// Opens a link to somebody, whose signals are marked with this channel.
    using OpenLink = std::function<CallLink(const std::string& peer, std::string channel, LinkConfig config,
                                            CallLink::Listener listener)>;

    explicit SharedMusic(OpenLink open_link) : m_open_link(std::move(open_link)) {}

    /// Null stops it.
    void share(std::shared_ptr<LocalSound> sound, std::optional<std::string> app);
    /// What the others are told about it.
    call_message::Music announcement() const { return {m_sound != nullptr, m_app}; }
    /// Somebody says whether they can receive it.
    void set_receives(const std::string& peer, bool receives);

    /// Takes a signal that was marked with one of the channels.
    void receive(const std::string& peer, const SignalPayload& signal);
    /// Somebody has stopped sharing.
    void stop_receiving(const std::string& peer) { m_incoming.erase(peer); }
    void part(const std::string& peer);
    /// Parts from everybody.
    void clear();

private:
    using Links = std::map<std::string, CallLink>;
    void send(const std::string& peer);

    const OpenLink m_open_link;
    std::shared_ptr<LocalSound> m_sound;
    std::optional<std::string> m_app;
    std::set<std::string> m_receivers;
    Links m_outgoing, m_incoming;
};

} // namespace velmo::rtc
