#include "app/shell/window_place.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(WindowPlace, LiesWhereTheWindowCanBeSeen) {
    const std::vector<Display> displays{{"left", {0, 0, 1280, 1024}}, {"right", {1280, 0, 1920, 1080}}};
    const QRect middle(140, 172, 1000, 680);
    const auto on = [](const char* display, SavedWindow window) {
        window.display = display;
        return window;
    };
    const std::pair<std::optional<SavedWindow>, QRect> cases[] = {
        {std::nullopt, middle},
        {SavedWindow{1400, 100, 800, 600}, {1400, 100, 800, 600}},
        {SavedWindow{50, 60, 400, 300}, {50, 60, 720, 460}},
        {SavedWindow{-600, 900, 800, 600}, {0, 424, 800, 600}}, // only a corner is visible
        {SavedWindow{-700, 0, 800, 600}, middle},               // too little is visible
        {on("right", {0, 0, 3000, 2000}), {1280, 0, 1920, 1080}},
        {on("gone", {1400, 100, 800, 600}), middle},
    };
    for (const auto& [saved, expected] : cases)
        EXPECT_EQ(place_for(saved, displays), expected) << (saved ? saved->x : 0);
}

} // namespace velmo
