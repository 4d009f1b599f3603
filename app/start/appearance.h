#pragma once
#include "app/start/options.h"
#include "platform/desktop/color_scheme.h"

namespace velmo {

/// Makes velmo light or dark, as chosen at the start. Without a choice, follows the desktop and its changes.
/// Create it after the application object.
class AppearanceChoice {
public:
    explicit AppearanceChoice(Appearance chosen);

private:
    std::optional<ColorScheme> m_colors;
};

} // namespace velmo
