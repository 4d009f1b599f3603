#include "app/lock/pin_form.h"

#include "app/lock/pin_keys.h"
#include "app/model/report.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMetaEnum>

#include <algorithm>

namespace velmo {
namespace {

using Problem = PinError::Problem;
using Confirmation = FingerprintCheck::Outcome;

constexpr const char* only_digits = "Use 6 digits";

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

void TypedPin::type(const QString& text, quint32 scan_code) {
    bool has_others = false;
    for (const QChar character : typed_into_pin(text, scan_code)) {
        if (character < '0' || character > '9')
            has_others |= !character.isSpace();
        else if (m_length < int(m_characters.size()))
            m_characters.writable()[m_length++] = std::uint8_t(character.toLatin1());
    }
    Q_EMIT changed();
    if (has_others)
        Q_EMIT refused();
}

void TypedPin::paste() { type(QGuiApplication::clipboard()->text()); }

void TypedPin::erase() {
    if (m_length > 0)
        m_characters.writable()[--m_length] = 0;
    Q_EMIT changed();
}

void TypedPin::clear() {
    m_characters = {};
    m_length = 0;
    Q_EMIT changed();
}

std::optional<Secret<6>> TypedPin::pin() const {
    return m_length == int(m_characters.size()) ? std::optional(m_characters) : std::nullopt;
}

PinForm::PinForm() {
    // The user is typing again, so the last error no longer matters.
    for (const auto* typed : {&m_current, &m_pin, &m_repeated}) {
        connect(typed, &TypedPin::changed, this, [this] { say({}); });
        connect(typed, &TypedPin::refused, this, [this] { say(only_digits); });
    }
}

bool PinForm::ready() const {
    const bool has_new_pin = m_mode == Set || m_mode == Change || m_mode == Secret;
    return (m_mode == Set || m_current.pin()) &&
           (!has_new_pin || (m_pin.pin() && m_pin.pin() == m_repeated.pin()));
}

void PinForm::save() {
    if (m_busy || !ready())
        return;
    m_busy = true;
    say({});
    const auto current = m_current.pin().value_or(velmo::Secret<6>());
    const auto pin = m_pin.pin().value_or(velmo::Secret<6>());
    switch (m_mode) {
    case Set:
        return run([pin](Vault& vault) { return vault.set_pin({}, text_of(pin.view())); });
    case Change:
        return run([current, pin](Vault& vault) {
            return vault.set_pin(text_of(current.view()), text_of(pin.view()));
        });
    case TurnOff:
        return run([current](Vault& vault) { return vault.remove_pin(text_of(current.view())); });
    case Secret:
        return run([current, pin](Vault& vault) {
            return vault.set_secret_pin(text_of(pin.view()), text_of(current.view()));
        });
    case Fingerprint:
        return ask_for_fingerprint(current);
    }
}

void PinForm::run(std::move_only_function<PinResult<void>(Vault&)> change) {
    // Report the change even if the form has been closed meanwhile.
    m_lock->locksmith().run(m_lock, std::move(change),
                            [lock = m_lock, form = QPointer(this)](const PinResult<void>& result) {
                                Q_EMIT lock->changed();
                                if (form)
                                    form->finish(outcome(form->m_mode, result));
                            });
}

/// Checks the PIN first, so that nobody else can turn this on with their own finger.
void PinForm::ask_for_fingerprint(const velmo::Secret<6>& pin) {
    const auto turn_on = [this, pin] {
        run([pin](Vault& vault) { return vault.turn_on_quick_unlock(text_of(pin.view())); });
    };
    m_lock->locksmith().run(
        this, [pin](Vault& vault) { return vault.unlock(text_of(pin.view())).has_value(); },
        [this, turn_on](bool right) {
            if (!right)
                return finish({true, "Current PIN is wrong"});
            if (m_lock->scripted()) // scripts have no finger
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
        return {true, only_digits};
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
