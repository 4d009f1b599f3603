#include "messenger/calls/preferences.h"

#include "messenger/engine/account_settings.h"
#include "messenger/engine/state.h"

#include <charconv>

namespace velmo::calls {
namespace {

constexpr std::string_view quality_setting = "screen_quality"; // such as "1920x30"

std::string_view setting_of(DeviceKind kind) {
    switch (kind) {
    case DeviceKind::Microphone:
        return "call_input";
    case DeviceKind::Speaker:
        return "call_output";
    case DeviceKind::Camera:
        return "call_camera";
    }
}

std::optional<std::uint32_t> read_number(std::string_view text) {
    if (text.starts_with('+'))
        text.remove_prefix(1);
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size())
        return std::nullopt;
    return number;
}

} // namespace

std::optional<std::string> chosen_device(MessengerState& state, DeviceKind kind) {
    auto id = settings::text(state, setting_of(kind));
    return id.empty() ? std::nullopt : std::optional(std::move(id));
}

Result<> choose_device(MessengerState& state, DeviceKind kind, const std::optional<std::string>& id) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, setting_of(kind), bytes_of(id.value_or(std::string()))));
        return {};
    });
}

ScreenQuality next_quality(std::uint32_t size, std::uint32_t rate) {
    const bool is_offered = rate == 5 || rate == 15 || rate == 30 || rate == 60;
    return {.size = size <= 1280   ? 1280
                    : size <= 1920 ? 1920
                    : size <= 2560 ? 2560
                                   : 3840,
            .rate = is_offered ? static_cast<int>(rate) : 30};
}

ScreenQuality screen_quality(MessengerState& state) {
    const std::string text = settings::text(state, quality_setting);
    const auto split = std::min(text.find('x'), text.size());
    const auto size = read_number(std::string_view(text).substr(0, split));
    const auto rate = read_number(std::string_view(text).substr(std::min(split + 1, text.size())));
    return size && rate ? next_quality(*size, *rate) : ScreenQuality();
}

sqlite::Result<void> keep_screen_quality(sqlite::Connection& db, const ScreenQuality& quality) {
    return Store::set_meta(db, quality_setting, bytes_of(fmt::format("{}x{}", quality.size, quality.rate)));
}

} // namespace velmo::calls
