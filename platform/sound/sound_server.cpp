#include "platform/sound/sound_server.h"

#include "platform/sound/module.h"

namespace velmo {
namespace {

class NoPlayback : public Playback {
public:
    State state() override { return State::Failed; }
    std::chrono::duration<double> heard() override { return {}; }
};

/// Used if the module can't be loaded.
class NoSoundServer : public SoundServer {
public:
    std::unique_ptr<Playback> play(std::unique_ptr<SoundSource>) override {
        return std::make_unique<NoPlayback>();
    }
    std::expected<std::unique_ptr<Listening>, std::string> listen(const std::optional<std::string>&, Listener,
                                                                  const std::stop_token&) override {
        return std::unexpected("no microphone");
    }
};

std::unique_ptr<SoundServer> load() {
    using Make = SoundServer* (*)();
    // The name and the signature must match the module's function, as the cast checks neither.
    if (const auto make = reinterpret_cast<Make>(load_from_module("velmo-pulse", "velmo_sound_server")))
        return std::unique_ptr<SoundServer>(make());
    return std::make_unique<NoSoundServer>();
}

} // namespace

SoundServer& sound_server() {
    // Loaded once, even if several threads make the first call together.
    static const auto server = load();
    return *server;
}

} // namespace velmo
