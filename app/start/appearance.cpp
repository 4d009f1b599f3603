/*
 * A fixed choice sets the theme once; otherwise the desktop's color scheme drives it.
 */
#include "app/start/appearance.h"

#include "app/ui/theme.h"

namespace velmo {

AppearanceChoice::AppearanceChoice(Appearance chosen) {
    if (chosen != Appearance::System) {
        theme().set_dark(chosen == Appearance::Dark);
        return;
    }
    m_colors.emplace();
    // Connected before the wait, so that a change during it reaches the theme.
    QObject::connect(&*m_colors, &ColorScheme::changed, &theme(), &Theme::set_dark);
    m_colors->wait_for_first_answer(std::chrono::milliseconds(200));
}

} // namespace velmo
