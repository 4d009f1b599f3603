#pragma once
#include "app/start/options.h"
#include "platform/desktop/color_scheme.h"

namespace velmo {

/// Light or dark, as the user said at the start; else as the desktop has it, also when that changes. Once the
/// application object is made.
class AppearanceChoice {
public:
    explicit AppearanceChoice(Appearance chosen);

private:
    std::optional<ColorScheme> m_colors;
};

} // namespace velmo
