/*
 * Lets a script work the settings, the locks, the tray, the photo cropper and the custom status.
 * settings_steps() maps each name to a coroutine, which gets the actor and the text after the
 * name. Some coroutines click and type as a user would, others call the objects behind the window
 * directly. They build on each other through the state of the window: filling in a PIN needs an
 * open form, zooming needs a picture in the cropper, and saving a status needs its page. Where
 * such a condition is checked and not met, the step ends with a short reason.
 */
#include "app/lock/pin_form.h"
#include "app/model/report.h"
#include "app/photos/photo_cropper.h"
#include "app/script/step.h"
#include "app/settings/updates.h"

#include <cmath>

namespace velmo {
namespace {

// Any name that isn't in the table, also an empty one, gives the form for setting a PIN:
// "pin-form:off" opens TurnOff, a plain "pin-form" opens Set.
PinForm::Mode form_called(std::string_view name) {
    constexpr std::pair<std::string_view, PinForm::Mode> forms[] = {{"change", PinForm::Change},
                                                                    {"off", PinForm::TurnOff},
                                                                    {"hello", PinForm::Fingerprint},
                                                                    {"secret", PinForm::Secret}};
    const auto* form = std::ranges::find(forms, name, &std::pair<std::string_view, PinForm::Mode>::first);
    return form == std::end(forms) ? PinForm::Set : form->second;
}

/// Also opens forms that the settings don't currently offer.
Routine<StepResult> open_form(Actor& actor, std::string form) {
    if (!co_await actor.open_page(Home::Settings))
        co_return std::unexpected("no Settings");
    auto* settings = find_element(actor.window(), "settings-forms");
    // The method is looked up by name and argument types at run time, so a change to openForm()
    // isn't noticed by the compiler. The mode travels as an int inside a QVariant.
    QMetaObject::invokeMethod(settings, "openForm", Q_ARG(QVariant, int(form_called(form))));
    co_return {};
}

// Tells apart the two reasons for a missing "pin-page": the settings are open without a form, or
// another page is showing.
std::string missing_form(const Actor& actor) {
    return actor.home().page() == Home::Settings ? "no PIN form" : "no Settings";
}

/// The text before the comma goes into the field for the current PIN, the text after it into both fields for
/// the new one.
Routine<StepResult> fill_form(Actor& actor, std::string argument) {
    if (!find_element(actor.window(), "pin-page"))
        co_return std::unexpected(missing_form(actor));
    // "1234,5678" gives 1234 as the current PIN and 5678 as the new one. Without a comma the whole
    // argument is the current PIN and the new one is empty.
    const auto pins = split(argument, ',').value_or(std::pair(argument, std::string()));
    // The pairs hold references into `pins`, which therefore has to be a named local: it lives in
    // the coroutine's frame and survives each co_await below.
    const std::pair<const char*, const std::string&> fields[] = {
        {"pin-current-input", pins.first}, {"pin-new-input", pins.second}, {"pin-repeat-input", pins.second}};
    // Which fields exist depends on the form, so those that aren't there are skipped without an
    // error.
    for (const auto& [field, pin] : fields)
        if (find_element(actor.window(), field) && co_await actor.click(field)) {
            // Selects what the field already holds, so that the typed PIN replaces it instead of
            // being added to it.
            actor.hand().press_key(Qt::Key_A, Qt::ControlModifier);
            actor.hand().type(QString::fromStdString(pin)); // these fields take nothing but keys
        }
    co_return {};
}

// Success only means that a form was there. Whether the PIN was accepted isn't part of the result.
Routine<StepResult> save_form(Actor& actor, std::string) {
    if (!find_element(actor.window(), "pin-page"))
        co_return std::unexpected(missing_form(actor));
    co_await actor.click("pin-save");
    co_return {};
}

Routine<StepResult> lock_now(Actor& actor, std::string) {
    actor.shell().lock();
    co_return {};
}

// Hands the PIN to the lock screen itself, not as key presses like fill_form(). A null lock screen
// means that nothing is locked. The result doesn't say whether the PIN was right.
Routine<StepResult> unlock(Actor& actor, std::string pin) {
    auto* lock_screen = actor.shell().lock_screen();
    if (!lock_screen)
        co_return std::unexpected("not locked");
    lock_screen->type(QString::fromStdString(pin));
    co_return {};
}

// Only the exact word "secret" asks for the secret account; any other argument passes false.
Routine<StepResult> show_account(Actor& actor, std::string account) {
    actor.shell().show_account(account == "secret");
    co_return {};
}

/// Simulates choices in the tray menu, the PC being locked and unlocked, and time passing.
Routine<StepResult> use_tray(Actor& actor, std::string what) {
    auto& window = actor.main_window();
    auto& attendance = window.attendance();
    // The first four words emit the tray's own signals, so whatever is connected to them runs as
    // it does for a real choice. The others feed the attendance object, where "long-ago" passes 61
    // seconds, just over a minute. An unknown word does nothing, and the step still succeeds.
    if (what == "open")
        Q_EMIT window.tray().openWanted();
    else if (what == "dnd")
        Q_EMIT window.tray().doNotDisturbToggled();
    else if (what == "lock")
        Q_EMIT window.tray().lockWanted();
    else if (what == "quit")
        Q_EMIT window.tray().quitWanted();
    else if (what == "windows-locked")
        attendance.on(AutoLock::Event::Away);
    else if (what == "windows-back")
        attendance.on(AutoLock::Event::Back);
    else if (what == "long-ago")
        attendance.let_time_pass(std::chrono::seconds(61));
    co_return {};
}

/// Acts like the close button, except that it only reports when velmo would quit.
Routine<StepResult> close_window(Actor& actor, std::string) {
    const bool quits = actor.main_window().life().close();
    report({{"window-close", quits ? "quits" : "hides"}});
    co_return {};
}

// Everything except "off" turns it on, also an empty argument.
Routine<StepResult> keep_running(Actor& actor, std::string choice) {
    actor.shell().pc().setKeepsRunning(choice != "off");
    co_return {};
}

/// Does what the switches and buttons under "This PC" in the settings do.
Routine<StepResult> change_pc(Actor& actor, std::string change) {
    // Expects the page to be open already, while delete_accounts() and choose_server() open it
    // themselves.
    if (actor.home().page() != Home::Settings)
        co_return std::unexpected("no Settings");
    auto& pc = actor.shell().pc();
    // Both login words are compared in full, so a misspelt one changes nothing instead of counting
    // as "off". Unknown words succeed without an effect.
    if (change == "add")
        pc.addToMenu();
    else if (change == "remove")
        pc.removeFromMenu();
    else if (change == "login-on" || change == "login-off")
        pc.setOpensAtLogin(change == "login-on");
    co_return {};
}

/// Deletes without asking for confirmation, also when the secret account is open.
Routine<StepResult> delete_accounts(Actor& actor, std::string) {
    if (!co_await actor.open_page(Home::Settings))
        co_return std::unexpected("no Settings");
    actor.shell().locks().deleteAccounts();
    co_return {};
}

// Needs the settings to be open already, and passes on nothing about the outcome of the check.
Routine<StepResult> check_for_updates(Actor& actor, std::string) {
    if (actor.home().page() != Home::Settings)
        co_return std::unexpected("no Settings");
    actor.home().updates()->check();
    co_return {};
}

Routine<StepResult> run_self_test(Actor& actor, std::string) {
    if (actor.home().page() != Home::Settings)
        co_return std::unexpected("no Settings");
    actor.shell().pc().runSelfTest();
    co_return {};
}

Routine<StepResult> choose_server(Actor& actor, std::string host) {
    // The order matters: the page has to be there before its field can be written, and Return
    // confirms the text only after that. If either part fails, Return isn't pressed.
    if (!co_await actor.open_page(Home::Settings) ||
        !co_await actor.write("server-host", QString::fromStdString(host)))
        co_return std::unexpected("no Settings");
    actor.hand().press_key(Qt::Key_Return);
    co_return {};
}

/// Scrolls to a paragraph, counted from 0.
Routine<StepResult> scroll_licences(Actor& actor, std::string argument) {
    auto* list = find_element(actor.window(), "licenses");
    if (!list)
        co_return std::unexpected("no licenses screen");
    // Negative numbers can't be read as a count, so "-1" ends with the expected form of the
    // argument.
    const auto paragraph = read_count(argument);
    if (!paragraph)
        co_return std::unexpected("licenses-scroll:N");
    // An empty list gives -1 here, which the next line raises to 0 before it is converted to an
    // unsigned type; otherwise it would become a huge limit.
    const auto last = list->property("count").toInt() - 1;
    // Limits the number to the last paragraph: with 40 paragraphs, 100 becomes 39. The comparison
    // is in 64 bits, so a very large number is limited before the cast to int could cut it.
    const int wanted = static_cast<int>(std::min<std::uint64_t>(*paragraph, std::max(last, 0)));
    constexpr int contain = 4; // ListView.Contain
    QMetaObject::invokeMethod(list, "positionViewAtIndex", Q_ARG(int, wanted), Q_ARG(int, contain));
    co_return {};
}

/// Opens a picture in the cropper, as the user's new photo.
Routine<StepResult> open_own_photo(Actor& actor, std::string path) {
    actor.home().cropper()->openFile(QUrl::fromLocalFile(QString::fromStdString(path)));
    co_return {};
}

// Like open_own_photo(), but passes the open chat along, so the picture is meant for that chat. An
// empty chat() means that none is open.
Routine<StepResult> open_group_photo(Actor& actor, std::string path) {
    if (actor.home().chat().isEmpty())
        co_return std::unexpected("no chat");
    actor.home().cropper()->openFile(QUrl::fromLocalFile(QString::fromStdString(path)), actor.home().chat());
    co_return {};
}

// Needs a picture in the cropper, from open_own_photo() or open_group_photo(). The factor goes on
// as it was read, without a limit here.
Routine<StepResult> zoom_photo(Actor& actor, std::string factor) {
    if (!actor.home().cropper()->is_shown())
        co_return std::unexpected("no crop");
    const auto zoom = read_number(factor);
    if (!zoom || std::isnan(*zoom))
        co_return std::unexpected("crop-zoom:F");
    actor.home().cropper()->set_zoom(*zoom);
    co_return {};
}

Routine<StepResult> set_photo(Actor& actor, std::string) {
    if (!actor.home().cropper()->is_shown())
        co_return std::unexpected("no crop");
    co_await actor.click("crop-choose");
    co_return {};
}

/// Takes "EMOJI|TEXT" or just a text.
Routine<StepResult> write_status(Actor& actor, std::string argument) {
    // Without a "|" the whole argument is the text and the emoji is empty. This is the reverse of
    // fill_form(), where a lone part counts as the first.
    const auto parts = split(argument, '|').value_or(std::pair(std::string(), argument));
    if (!co_await actor.open_page(Home::CustomStatus) ||
        !co_await actor.write("status-emoji", QString::fromStdString(parts.first)) ||
        !co_await actor.write("status-text", QString::fromStdString(parts.second)))
        co_return std::unexpected("no custom status screen");
    co_return {};
}

// Doesn't open the page by itself: write_status() comes first, and leaves the page open with the
// text in it.
Routine<StepResult> save_status(Actor& actor, std::string) {
    if (actor.home().page() != Home::CustomStatus)
        co_return std::unexpected("no custom status screen");
    co_await actor.click("status-save");
    co_return {};
}

Routine<StepResult> choose_lock(Actor& actor, std::string choice) {
    // Any other word, also a misspelt one, means Immediately.
    const auto timing = choice == "restart"      ? LockTiming::OnRestart
                        : choice == "one-minute" ? LockTiming::OneMinute
                                                 : LockTiming::Immediately;
    actor.shell().locks().setTiming(static_cast<int>(timing));
    co_return {};
}

} // namespace

// The array is static because the returned span only points to it. A new step whose argument holds
// a PIN needs `secret`, as "pin-fill" and "unlock" have, and one that has to run without an open
// account needs `while_locked`.
std::span<const Step> settings_steps() {
    static constexpr Step steps[] = {
        {"pin-form", open_form},
        {.name = "pin-fill", .run = fill_form, .secret = true},
        {"pin-save", save_form},
        {"lock-now", lock_now},
        {.name = "unlock", .run = unlock, .while_locked = true, .secret = true},
        {"account", show_account},
        {.name = "tray", .run = use_tray, .while_locked = true},
        {.name = "window-close", .run = close_window, .while_locked = true},
        {"keep-running", keep_running},
        {"auto-lock", choose_lock},
        {"pc", change_pc},
        {"delete-account", delete_accounts},
        {"check-updates", check_for_updates},
        {"run-selftest", run_self_test},
        {"server-host", choose_server},
        {"licenses-scroll", scroll_licences},
        {"photo", open_own_photo},
        {"group-photo", open_group_photo},
        {"crop-zoom", zoom_photo},
        {"crop-done", set_photo},
        {"custom-status", write_status},
        {"custom-status-save", save_status},
    };
    return steps;
}

} // namespace velmo
