#include "app/lock/pin_form.h"

#include "app/locale/texts.h"
#include "app/model/report.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMetaEnum>

#include <algorithm>

namespace velmo {
namespace {

using Problem = PinError::Problem;
using Confirmation = FingerprintCheck::Outcome;

/// White space around it doesn't count.
std::string pin_in(const QString& typed) { return in_ascii_digits(typed).trimmed().toStdString(); }

QString text_of(Confirmation confirmation) {
    switch (confirmation) {
    case Confirmation::Confirmed:
        return {};
    case Confirmation::NotConfirmed:
        return "Your fingerprint didn't confirm it's you";
    case Confirmation::NotSetUp:
        return "No fingerprint is set up on this PC";
    case Confirmation::Busy:
        return "The fingerprint reader is busy";
    case Confirmation::Failed:
        return "The fingerprint reader isn't available";
    }
    return {};
}

} // namespace

bool PinForm::isReady(const QString& current, const QString& pin, const QString& repeated) const {
    if (m_mode != Set && !is_pin(pin_in(current)))
        return false;
    const bool has_new_pin = m_mode == Set || m_mode == Change || m_mode == Secret;
    return !has_new_pin || (is_pin(pin_in(pin)) && pin_in(pin) == pin_in(repeated));
}

void PinForm::save(const QString& current, const QString& pin) {
    if (m_busy)
        return;
    m_busy = true;
    say({});
    switch (m_mode) {
    case Set:
        return run([pin = pin_in(pin)](Vault& vault) { return vault.set_pin({}, pin); });
    case Change:
        return run([current = pin_in(current), pin = pin_in(pin)](Vault& vault) {
            return vault.set_pin(current, pin);
        });
    case TurnOff:
        return run([current = pin_in(current)](Vault& vault) { return vault.remove_pin(current); });
    case Secret:
        return run([current = pin_in(current), pin = pin_in(pin)](Vault& vault) {
            return vault.set_secret_pin(pin, current);
        });
    case Fingerprint:
        return ask_for_fingerprint(pin_in(current));
    }
}

QString PinForm::clipboard() const { return QGuiApplication::clipboard()->text(); }

void PinForm::run(std::move_only_function<PinResult<void>(Vault&)> change) {
    // The lock has changed also when nobody waits for that any more.
    m_lock->locksmith().run(m_lock, std::move(change),
                            [lock = m_lock, form = QPointer(this)](const PinResult<void>& result) {
                                Q_EMIT lock->changed();
                                if (form)
                                    form->finish(outcome(form->m_mode, result));
                            });
}

/// First the PIN, so that nobody else's finger turns this on.
void PinForm::ask_for_fingerprint(const std::string& pin) {
    const auto turn_on = [this, pin] {
        run([pin](Vault& vault) { return vault.turn_on_quick_unlock(pin); });
    };
    m_lock->locksmith().run(
        this, [pin](Vault& vault) { return vault.unlock(pin).has_value(); },
        [this, turn_on](bool right) {
            if (!right)
                return finish({true, "Current PIN is wrong"});
            if (m_lock->scripted()) // which has no finger
                return turn_on();
            m_fingerprint = std::make_unique<FingerprintCheck>();
            connect(m_fingerprint.get(), &FingerprintCheck::finished, this,
                    [this, turn_on](Confirmation confirmation) {
                        m_fingerprint.release()->deleteLater();
                        say({});
                        confirmation == Confirmation::Confirmed ? turn_on()
                                                                : finish({true, text_of(confirmation)});
                    });
            m_fingerprint->begin();
            say("Touch the fingerprint reader");
        });
}

PinForm::Outcome PinForm::outcome(Mode mode, const PinResult<void>& result) {
    struct Texts {
        const char* done;
        const char* wrong;
        const char* other_account;
        const char* failed;
    };
    static constexpr Texts texts[] = {
        {"PIN saved.", "Couldn't set the PIN", "Choose a different PIN", "Couldn't set the PIN"},
        {"PIN saved.", "Current PIN is wrong", "Choose a different PIN", "Couldn't set the PIN"},
        {"PIN turned off.", "Current PIN is wrong", "", "Couldn't turn the PIN off"},
        {"Your fingerprint unlocks velmo now.", "Couldn't turn it on", "", "Couldn't turn it on"},
        {"Done. Lock the app and enter that PIN to open it.", "Your main PIN is wrong",
         "The secret PIN must be different from your main PIN", "Couldn't create it"},
    };
    const auto& text = texts[mode];
    if (result)
        return {false, text.done};
    switch (result.error().problem) {
    case Problem::BadFormat:
        return {true, "Use 6 digits"};
    case Problem::Wrong:
        return {true, text.wrong};
    case Problem::OtherAccount:
        return {true, text.other_account};
    case Problem::NotSet:
        return {true, "Set a PIN for your account first."};
    default:
        return {true, text.failed};
    }
}

void PinForm::finish(const Outcome& outcome) {
    m_busy = false;
    say(outcome.failed ? outcome.text : QString());
    if (outcome.failed)
        return;
    if (m_lock->scripted()) {
        // Scripts know the fingerprint as "hello".
        const char* form = m_mode == Fingerprint ? "Hello" : QMetaEnum::fromType<Mode>().valueToKey(m_mode);
        report({{"pin", form}, {"said", outcome.text.toStdString()}});
    }
    Q_EMIT done(outcome.text);
}

void PinForm::say(const QString& message) {
    m_message = message;
    Q_EMIT changed();
}

} // namespace velmo
