#include "app/settings/prefs.h"

#include "core/json.h"
#include "core/record_reader.h"

namespace velmo {

template <>
inline constexpr auto fields<SavedWindow> = std::tuple{
    Field{"x", &SavedWindow::x},
    Field{"y", &SavedWindow::y},
    Field{"w", &SavedWindow::w},
    Field{"h", &SavedWindow::h},
    Field{"maximized", &SavedWindow::maximized, true},
    Field{"display", &SavedWindow::display},
};

template <>
inline constexpr auto fields<Prefs> = std::tuple{
    Field{"downloads", &Prefs::downloads},           Field{"window", &Prefs::window},
    Field{"last_chat", &Prefs::last_chat},           Field{"dismissed_update", &Prefs::dismissed_update},
    Field{"last_call_link", &Prefs::last_call_link}, Field{"sidebar", &Prefs::sidebar},
    Field{"server_host", &Prefs::server_host},       Field{"quit_on_close", &Prefs::quit_on_close, true},
    Field{"auto_lock", &Prefs::auto_lock},           Field{"off_this_pc", &Prefs::off_this_pc, true},
};

namespace prefs {

namespace {

constexpr auto file_name = "desktop.json";

json::Object object_of(const SavedWindow& window) {
    json::Object object{
        {"x", window.x}, {"y", window.y}, {"w", window.w}, {"h", window.h}, {"maximized", window.maximized}};
    if (window.display)
        object.set("display", *window.display);
    return object;
}

json::Object object_of(const Prefs& prefs) {
    json::Object object;
    const auto keep = [&](const char* key, const auto& value) {
        if (value)
            object.set(key, *value);
    };
    if (prefs.window)
        object.set("window", object_of(*prefs.window));
    keep("last_chat", prefs.last_chat);
    keep("dismissed_update", prefs.dismissed_update);
    keep("last_call_link", prefs.last_call_link);
    keep("sidebar", prefs.sidebar);
    keep("server_host", prefs.server_host);
    if (prefs.quit_on_close)
        object.set("quit_on_close", true);
    keep("auto_lock", prefs.auto_lock);
    if (prefs.off_this_pc)
        object.set("off_this_pc", true);
    return object;
}

/// Writes one member per line, so that people can read the file.
std::string indented(const json::Object& object, const std::string& indent = {}) {
    std::string text = "{";
    for (const auto& [key, value] : object.members()) {
        text += (text.size() > 1 ? ",\n  " : "\n  ") + indent;
        json::append_string(text, key);
        text += ": ";
        text += value.as_object() ? indented(*value.as_object(), indent + "  ") : json::write(value);
    }
    return object.empty() ? "{}" : text + '\n' + indent + '}';
}

} // namespace

Prefs load(const std::filesystem::path& folder) {
    const auto content = files::read(folder / file_name);
    if (!content || !*content)
        return {};
    Prefs prefs;
    return read_record(text_of(**content), prefs) ? prefs : Prefs();
}

FileResult<void> save(const Prefs& prefs, const std::filesystem::path& folder) {
    return files::replace(folder / file_name, bytes_of(indented(object_of(prefs))));
}

} // namespace prefs
} // namespace velmo
