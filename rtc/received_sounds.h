#pragma once
#include "rtc/remote_media.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace velmo::rtc {

enum class SoundKind : std::uint8_t { Voice, Shared };

/// What can be heard of the others in a call, and how loud the user wants each of them.
class ReceivedSounds {
public:
    /// How loud shared sound is played until somebody sets its volume. Without this, as loud as the voice.
    explicit ReceivedSounds(std::optional<double> shared_volume = {}) : m_shared_volume(shared_volume) {}

    void add(const std::string& peer, SoundKind kind, std::shared_ptr<RemoteSound> sound);
    void remove(const std::string& peer, SoundKind kind) { m_sounds.erase({peer, kind}); }
    /// The volumes are kept.
    void clear() { m_sounds.clear(); }
    /// Can be called before their sound arrives.
    void set_volume(const std::string& peer, SoundKind kind, double volume);
    /// Everybody's highest level since the last call.
    std::vector<std::pair<std::string, float>> take_levels();

private:
    using Key = std::pair<std::string, SoundKind>;
    double volume(const Key& key) const;

    const std::optional<double> m_shared_volume;
    std::map<Key, std::shared_ptr<RemoteSound>> m_sounds;
    std::map<Key, double> m_volumes;
};

} // namespace velmo::rtc
