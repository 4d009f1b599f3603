/*
 * Builds the start options from the arguments and, for some of them, environment variables. Script
 * steps come from --do, --script and --snapshot and end up in one list. Unknown arguments are
 * passed over; the error it can return concerns a script file that can't be read or isn't UTF-8.
 * The steps must be read before the downloads folder and the update address are settled, because
 * both depend on whether the run is scripted.
 */
#include "app/start/options.h"

#include "core/text.h"
#include "core/try.h"
#include "platform/file_io.h"
#include "platform/user_folders.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ranges>

namespace velmo {

namespace fs = std::filesystem;

namespace {

using Arguments = std::span<const std::string>;

/// The argument that follows the first `name`.
std::optional<std::string> value_of(Arguments arguments, std::string_view name) {
    // A name that stands last has no value after it and counts as not given.
    const auto found = std::ranges::find(arguments, name);
    return found == arguments.end() || std::next(found) == arguments.end() ? std::nullopt
                                                                           : std::optional(*std::next(found));
}

std::vector<std::string> steps_of(std::string_view script) {
    std::vector<std::string> steps;
    for (const auto line : std::views::split(script, '\n')) {
        const auto step = text::trim(std::string_view(line.begin(), line.end()));
        // Tested after trimming, so an indented '#' line is left out too.
        if (!step.empty() && !step.starts_with('#'))
            steps.emplace_back(step);
    }
    return steps;
}

std::expected<std::string, std::string> read_script(const std::string& path) {
    const auto content = files::read(path);
    // A read can succeed and still hold no content. That counts as a missing file, and since it
    // brings no error number, ENOENT stands in.
    const int missing = content ? ENOENT : content.error().number;
    if (!content || !*content)
        return std::unexpected(fmt::format("--script {}: {}", path, std::strerror(missing)));
    const auto script = text_of(**content);
    if (!text::is_valid_utf8(script))
        return std::unexpected(fmt::format("--script {}: not UTF-8", path));
    return std::string(script);
}

/// The steps given by --do run first, wherever they stand on the command line.
std::expected<std::vector<std::string>, std::string> read_steps(Arguments arguments) {
    std::vector<std::string> steps;
    // Looks back from each argument, so "--do a --do b" gives a and b, and a final --do without a
    // step adds nothing.
    for (std::size_t next = 1; next < arguments.size(); ++next)
        if (arguments[next - 1] == "--do")
            steps.push_back(arguments[next]);
    if (const auto path = value_of(arguments, "--script"))
        std::ranges::copy(steps_of(TRY(read_script(*path))), std::back_inserter(steps));
    // Added last, so that quit doesn't cut off the steps from --do and --script.
    if (const auto path = value_of(arguments, "--snapshot"))
        steps.insert(steps.end(), {"wait:1200", "snapshot:" + *path, "quit"});
    return steps;
}

} // namespace

std::optional<std::string> process_environment(const char* name) {
    const char* value = std::getenv(name);
    // A variable set to nothing counts as unset, so the default applies.
    return value && *value ? std::optional<std::string>(value) : std::nullopt;
}

std::expected<StartOptions, std::string> read_options(Arguments arguments, const Environment& environment) {
    const auto option_or_variable = [&](std::string_view option, const char* variable) {
        const auto value = value_of(arguments, option);
        return value ? value : environment(variable);
    };
    StartOptions options;
    // An empty --server still wins over VELMO_SERVER, because value_of returns a present but empty
    // string. The reset below then leads back to the server in the settings.
    options.server = option_or_variable("--server", "VELMO_SERVER");
    if (options.server == "") // empty means the usual server
        options.server.reset();
    options.data_folder = option_or_variable("--data", "VELMO_DATA").value_or(user_data_folder() / "velmo");
    options.steps = TRY(read_steps(arguments));
    // Words other than "dark" choose light. Without the option, the system's appearance stays.
    if (const auto colours = value_of(arguments, "--appearance"))
        options.appearance = *colours == "dark" ? Appearance::Dark : Appearance::Light;
    options.downloads = option_or_variable("--downloads", "VELMO_DOWNLOADS");
    // Scripted runs mustn't write to the user's own folders.
    if (!options.downloads && options.scripted())
        options.downloads = options.data_folder / "Downloads";
    options.update_url = option_or_variable("--update-url", "VELMO_UPDATE_URL");
    // The built-in address comes last and is left out of scripted runs, which use an update
    // address only if the option or the variable names one.
    if (constexpr std::string_view usual = VELMO_UPDATE_URL;
        !options.update_url && !options.scripted() && !usual.empty())
        options.update_url = usual;
    options.background = std::ranges::find(arguments, "--background") != arguments.end();
    options.self_test = std::ranges::find(arguments, "--selftest") != arguments.end();
    options.person = value_of(arguments, "--person").value_or("");
    return options;
}

} // namespace velmo
