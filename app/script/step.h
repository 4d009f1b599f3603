#pragma once
#include "app/script/actor.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace velmo {

/// Success, or a short reason for the failure. A step that fails has changed nothing.
using StepResult = std::expected<void, std::string>;

/// An action in a script, identified by the name before its argument: "chat:Ann".
struct Step {
    std::string_view name;
    /// The actor outlives the routine.
    Routine<StepResult> (*run)(Actor& actor, std::string argument);
    /// Whether the window gets some time before the next step.
    bool rests = true;
    /// Works without an open account.
    bool while_locked = false;
    /// Its argument is a PIN, which must not be logged.
    bool secret = false;
};

// The steps, grouped by topic.
std::span<const Step> pointer_steps();
std::span<const Step> window_steps();
std::span<const Step> settings_steps();
std::span<const Step> page_steps();
std::span<const Step> people_steps();
std::span<const Step> group_steps();
std::span<const Step> chat_steps();
std::span<const Step> file_steps();
std::span<const Step> forwarding_steps();
std::span<const Step> measuring_steps();
std::span<const Step> voice_steps();
std::span<const Step> notes_steps();
std::span<const Step> sticker_steps();
std::span<const Step> call_steps();
std::span<const Step> call_screen_steps();

/// Parse numbers in arguments, independent of the locale: a count, an integer, and any finite number.
std::optional<std::uint64_t> read_count(std::string_view text);
std::optional<std::int64_t> read_integer(std::string_view text);
std::optional<double> read_number(std::string_view text);
/// The texts before and after the first separator; nothing if there isn't one.
std::optional<std::pair<std::string, std::string>> split(std::string_view text, char separator);
/// Resolves a path relative to where velmo was started. An empty one stays empty.
std::filesystem::path full_path(const std::string& path);
/// Parses file paths separated by commas.
QList<QUrl> files_of(const std::string& paths);
/// Whether a name starts with what was typed, ignoring case.
bool begins_with(std::string_view name, std::string_view typed);

/// The first chat whose title starts with this text, or null.
const ChatEntry* chat_called(const Actor& actor, std::string_view title);
/// The first contact whose name starts with this text.
std::optional<Person> contact_called(const Actor& actor, std::string_view name);

/// Prints the duration and the number of results of the next search in the whole open chat.
void print_next_search(Actor& actor);
/// Prints an error if something fails that runs in parallel with the script.
void report_failure(Actor& actor, std::string step, Operation<> operation);
/// Prints a line to standard output, completely and immediately.
void print_line(std::string line);

} // namespace velmo
