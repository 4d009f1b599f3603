#include "rtc/received_sounds.h"

#include <algorithm>

namespace velmo::rtc {

void ReceivedSounds::add(const std::string& peer, SoundKind kind, std::shared_ptr<RemoteSound> sound) {
    sound->set_volume(volume({peer, kind}));
    m_sounds[{peer, kind}] = std::move(sound);
}

void ReceivedSounds::set_volume(const std::string& peer, SoundKind kind, double volume) {
    m_volumes[{peer, kind}] = volume;
    for (const auto affected : {SoundKind::Voice, SoundKind::Shared})
        if (const auto found = m_sounds.find({peer, affected}); found != m_sounds.end())
            found->second->set_volume(this->volume(found->first));
}

double ReceivedSounds::volume(const Key& key) const {
    if (const auto set = m_volumes.find(key); set != m_volumes.end())
        return set->second;
    if (key.second == SoundKind::Voice)
        return 1;
    return m_shared_volume.value_or(volume({key.first, SoundKind::Voice}));
}

std::vector<std::pair<std::string, float>> ReceivedSounds::take_levels() {
    std::map<std::string, float> levels;
    for (const auto& [key, sound] : m_sounds)
        levels[key.first] = std::max(levels[key.first], sound->take_level());
    return {levels.begin(), levels.end()};
}

} // namespace velmo::rtc
