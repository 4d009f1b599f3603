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

/// Success, or why not, in a few words. A step that fails has changed nothing.
using StepResult = std::expected<void, std::string>;

/// One thing that a script can do, by the name that stands before its argument: "chat:Ann".
struct Step {
    std::string_view name;
    /// The actor outlives the routine.
    Routine<StepResult> (*run)(Actor& actor, std::string argument);
    /// Whether the window gets some time before the next step.
    bool rests = true;
    /// It needs no open account.
    bool while_locked = false;
    /// Its argument is a PIN, which nobody writes down.
    bool secret = false;
};

// The steps, by what they are about.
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

/// Numbers in arguments, whatever the locale: a count, an integer, and any finite number.
std::optional<std::uint64_t> read_count(std::string_view text);
std::optional<std::int64_t> read_integer(std::string_view text);
std::optional<double> read_number(std::string_view text);
/// The texts before and after the first separator; none when there isn't one.
std::optional<std::pair<std::string, std::string>> split(std::string_view text, char separator);
/// A path from where velmo was started. An empty one stays so.
std::filesystem::path full_path(const std::string& path);
/// Files whose paths stand between commas.
QList<QUrl> files_of(const std::string& paths);
/// Whether a name begins with what was typed, in any case.
bool begins_with(std::string_view name, std::string_view typed);

/// The first chat whose title begins with what was typed, or null.
const ChatEntry* chat_called(const Actor& actor, std::string_view title);
/// The first contact whose name begins with what was typed.
std::optional<Person> contact_called(const Actor& actor, std::string_view name);

/// Prints how long the next search of the whole open chat takes, and how much it finds.
void print_next_search(Actor& actor);
/// Says on standard error when something that goes on beside the script fails.
void report_failure(Actor& actor, std::string step, Operation<> operation);
/// Writes a line on standard output, whole and at once.
void print_line(std::string line);

} // namespace velmo
