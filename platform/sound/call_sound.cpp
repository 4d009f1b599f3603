#include "platform/sound/call_sound.h"

#include "platform/sound/module.h"

namespace velmo {
namespace {

/// Used if the module can't be loaded.
class NoCallSound : public CallSound {
public:
    std::expected<SoundDevices, std::string> devices(const std::stop_token&) override {
        return std::unexpected(none);
    }
    std::expected<std::unique_ptr<OpenSpeaker>, std::string> open_speaker(const std::optional<std::string>&,
                                                                          const std::stop_token&) override {
        return std::unexpected(none);
    }
    std::expected<bool, std::string> is_in_use(const std::stop_token&) override {
        return std::unexpected(none);
    }
    std::expected<std::vector<SoundProgram>, std::string> programs(const std::stop_token&) override {
        return std::unexpected(none);
    }
    std::expected<std::unique_ptr<Listening>, std::string>
    overhear(std::function<bool(std::uint32_t)>, Listener, const std::stop_token&) override {
        return std::unexpected(none);
    }

private:
    static constexpr auto none = "no sound server";
};

std::unique_ptr<CallSound> load() {
    using Make = CallSound* (*)();
    if (const auto make = reinterpret_cast<Make>(load_from_module("velmo-pulse", "velmo_call_sound")))
        return std::unique_ptr<CallSound>(make());
    return std::make_unique<NoCallSound>();
}

} // namespace

CallSound& call_sound() {
    static const auto sound = load();
    return *sound;
}

} // namespace velmo
