#include "app/lock/pin_form.h"
#include "app/script/step.h"

namespace velmo {
namespace {

PinForm::Mode form_called(std::string_view name) {
    constexpr std::pair<std::string_view, PinForm::Mode> forms[] = {{"change", PinForm::Change},
                                                                    {"off", PinForm::TurnOff},
                                                                    {"hello", PinForm::Hello},
                                                                    {"secret", PinForm::Secret}};
    const auto* form = std::ranges::find(forms, name, &std::pair<std::string_view, PinForm::Mode>::first);
    return form == std::end(forms) ? PinForm::Set : form->second;
}

/// Also those that the settings don't offer now.
Routine<StepResult> open_form(Actor& actor, std::string form) {
    if (!co_await actor.open_page(Home::Settings))
        co_return std::unexpected("no Settings");
    auto* settings = find_element(actor.window(), "settings-forms");
    QMetaObject::invokeMethod(settings, "openForm", Q_ARG(QVariant, int(form_called(form))));
    co_return {};
}

std::string missing_form(const Actor& actor) {
    return actor.home().page() == Home::Settings ? "no PIN form" : "no Settings";
}

/// The first field gets what stands before the comma, the others what stands after it.
Routine<StepResult> fill_form(Actor& actor, std::string argument) {
    if (!find_element(actor.window(), "pin-page"))
        co_return std::unexpected(missing_form(actor));
    const auto pins = split(argument, ',').value_or(std::pair(argument, std::string()));
    const std::pair<const char*, const std::string&> fields[] = {
        {"pin-current-input", pins.first}, {"pin-new-input", pins.second}, {"pin-repeat-input", pins.second}};
    for (const auto& [field, pin] : fields)
        if (find_element(actor.window(), field))
            co_await actor.write(field, QString::fromStdString(pin));
    co_return {};
}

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

Routine<StepResult> unlock(Actor& actor, std::string pin) {
    auto* lock_screen = actor.shell().lock_screen();
    if (!lock_screen)
        co_return std::unexpected("not locked");
    lock_screen->type(QString::fromStdString(pin));
    co_return {};
}

Routine<StepResult> show_account(Actor& actor, std::string account) {
    actor.shell().show_account(account == "secret");
    co_return {};
}

} // namespace

std::span<const Step> lock_steps() {
    static constexpr Step steps[] = {
        {"pin-form", open_form},
        {.name = "pin-fill", .run = fill_form, .secret = true},
        {"pin-save", save_form},
        {"lock-now", lock_now},
        {.name = "unlock", .run = unlock, .while_locked = true, .secret = true},
        {"account", show_account},
    };
    return steps;
}

} // namespace velmo
