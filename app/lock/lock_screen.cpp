#include "app/lock/lock_screen.h"

#include "app/lock/pin_keys.h"
#include "app/model/report.h"
#include "core/log.h"

#include <utility>

namespace velmo {
namespace {

using namespace std::chrono_literals;
using Outcome = FingerprintCheck::Outcome;

constexpr auto component = "velmo::lock";

QString text_of(Outcome outcome) {
    switch (outcome) {
    case Outcome::Confirmed:
    case Outcome::NotConfirmed:
        return {};
    case Outcome::NotSetUp:
        return "No fingerprint is set up on this PC. Enter your PIN.";
    case Outcome::Busy:
        return "The fingerprint reader is busy. Enter your PIN.";
    case Outcome::Failed:
        return "The fingerprint reader isn't available. Enter your PIN.";
    }
    return {};
}

} // namespace

LockScreen::LockScreen(Locksmith& locksmith, bool watched, bool scripted)
    : m_locksmith(&locksmith), m_scripted(scripted), m_watched(watched) {
    connect(&m_countdown, &QTimer::timeout, this, [this] {
        if (!seconds_left())
            m_countdown.stop();
        Q_EMIT changed();
    });
    // Restarting or locking again doesn't shorten the wait after wrong PINs.
    wait_for(Vault::wait_after(locksmith.vault().fails()));
    if (!locksmith.vault().has_quick_unlock())
        return;
    m_has_fingerprint = scripted;
    if (!scripted)
        find_fingerprint(this, [this](bool there) {
            m_has_fingerprint = there;
            Q_EMIT changed();
            if (is_somebody_there() && m_somebody_came)
                askForFingerprint();
        });
}

QString LockScreen::status() const {
    if (const auto seconds = seconds_left())
        return QString("Try again in %1 s").arg(*seconds);
    return m_fingerprint && m_message.isEmpty() ? "Touch the fingerprint reader" : m_message;
}

void LockScreen::set_watched(bool watched) {
    const bool was_there = is_somebody_there();
    m_watched = watched;
    take_presence(was_there);
}

void LockScreen::set_away(bool away) {
    const bool was_there = is_somebody_there();
    // Discard earlier input, which is often the end of a message rather than the start of a PIN.
    if (std::exchange(m_away, away) && !away)
        clear_digits();
    take_presence(was_there);
    Q_EMIT changed();
}

void LockScreen::take_presence(bool was_there) {
    if (is_somebody_there() == was_there)
        return;
    // Release the fingerprint reader, since the desktop's own lock screen needs it.
    m_fingerprint.reset();
    if (!was_there) {
        m_somebody_came = true;
        askForFingerprint();
    }
    Q_EMIT changed();
}

void LockScreen::type(const QString& text, quint32 scan_code) {
    for (const QChar character : typed_into_pin(text, scan_code)) {
        if (!is_ready() || character < '0' || character > '9' || m_digits == pin_length)
            continue;
        m_pin.writable()[m_digits++] = std::uint8_t(character.unicode());
        m_message.clear();
        // Leave time to draw the last dot.
        if (m_digits == pin_length)
            QTimer::singleShot(100ms, this, &LockScreen::submit);
    }
    Q_EMIT changed();
}

/// Also removes the typed digits from memory.
void LockScreen::clear_digits() {
    m_pin = {};
    m_digits = 0;
}

void LockScreen::deleteDigit() {
    if (m_opening || m_digits == 0)
        return;
    m_pin.writable()[--m_digits] = 0;
    Q_EMIT changed();
}

void LockScreen::submit() {
    if (m_opening || m_digits != pin_length)
        return;
    m_opening = true;
    m_locksmith->run(
        this, [pin = m_pin](Vault& vault) { return vault.unlock_with_pin(text_of(pin.view())); },
        [this](PinResult<UnlockedKeys> result) { on(std::move(result)); });
    clear_digits();
    Q_EMIT changed();
}

void LockScreen::on(PinResult<UnlockedKeys> result) {
    if (result) {
        m_fingerprint.reset();
        if (m_scripted)
            report({{"unlocked", json::Object{{"secret", result->secret.has_value()}}}});
        hand_over(*result);
        return;
    }
    if (result.error().problem == PinError::Problem::NoPin) {
        Q_EMIT unneeded();
        return;
    }
    m_opening = false;
    if (result.error().problem == PinError::Problem::Wrong) {
        wait_for(result.error().wait);
        say("Wrong PIN");
    } else {
        log::warn(component, "unlock: {}", result.error().text());
        say("Couldn't unlock");
    }
}

void LockScreen::wait_for(std::chrono::seconds time) {
    m_locked_until = Clock::now() + time;
    if (time > 0s)
        m_countdown.start(500ms);
}

std::optional<int> LockScreen::seconds_left() const {
    const auto left = std::chrono::ceil<std::chrono::seconds>(m_locked_until - Clock::now());
    return left > 0s ? std::optional(int(left.count())) : std::nullopt;
}

void LockScreen::askForFingerprint() {
    if (!m_has_fingerprint || m_fingerprint || m_opening)
        return;
    if (m_scripted)
        return report({{"hello", "asked"}});
    m_fingerprint = std::make_unique<FingerprintCheck>();
    connect(m_fingerprint.get(), &FingerprintCheck::finished, this, [this](Outcome outcome) { on(outcome); });
    m_fingerprint->begin();
    Q_EMIT changed();
}

void LockScreen::on(Outcome outcome) {
    // Deleted later, since the check itself is calling this.
    m_fingerprint.release()->deleteLater();
    if (outcome == Outcome::Confirmed && !m_opening)
        use_quick_key();
    else if (const auto text = text_of(outcome); !text.isEmpty())
        say(text);
    Q_EMIT changed();
}

void LockScreen::use_quick_key() {
    m_opening = true;
    m_locksmith->run(
        this, [](Vault& vault) { return vault.unlock_with_quick_key(); },
        [this](const PinResult<UnlockedKeys>& result) {
            if (result) {
                hand_over(*result);
                return;
            }
            log::warn(component, "quick unlock: {}", result.error().text());
            m_opening = false;
            say("Couldn't unlock by fingerprint. Enter your PIN.");
        });
}

/// Only an account with very many messages takes longer, once after an update.
void LockScreen::hand_over(const UnlockedKeys& keys) {
    QTimer::singleShot(1s, this, [this] {
        if (m_opening)
            say("Opening your account… After an update, this can take a minute.");
    });
    Q_EMIT unlocked(keys);
}

void LockScreen::show_open_failure(const QString& reason) {
    m_opening = false;
    say("Your account couldn't be opened. " + reason);
}

void LockScreen::say(const QString& message) {
    m_message = message;
    Q_EMIT changed();
}

} // namespace velmo
