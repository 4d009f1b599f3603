#pragma once
#include "app/lock/locksmith.h"
#include "core/secret.h"
#include "platform/desktop/fingerprint.h"

#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

#include <chrono>
#include <optional>

namespace velmo {

/// What the window shows while velmo is locked: it takes a PIN digit by digit, or a fingerprint, and hands
/// over the keys that they open. LockView.qml draws it.
class LockScreen : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the shell makes it when it locks")
    /// How many have been typed.
    Q_PROPERTY(int digits READ digits NOTIFY changed)
    /// What the user should know, in one line; may be empty.
    Q_PROPERTY(QString status READ status NOTIFY changed)
    /// Digits are taken.
    Q_PROPERTY(bool ready READ is_ready NOTIFY changed)
    Q_PROPERTY(bool hasFingerprint READ has_fingerprint NOTIFY changed)
    /// The window is in front.
    Q_PROPERTY(bool watched READ watched WRITE set_watched NOTIFY changed)

public:
    /// A script stands for the user: it is asked for no fingerprint.
    LockScreen(Locksmith& locksmith, bool watched, bool scripted);

    int digits() const { return m_digits; }
    QString status() const;
    bool is_ready() const { return !m_opening && !seconds_left(); }
    bool has_fingerprint() const { return m_has_fingerprint; }
    bool watched() const { return m_watched; }
    void set_watched(bool watched);
    /// The desktop's own lock screen is before this one, or the PC sleeps.
    void set_away(bool away);

    /// Takes the digits in a text, one after the other. The sixth begins the check.
    Q_INVOKABLE void type(const QString& text);
    Q_INVOKABLE void deleteDigit();
    /// Begins the check, when six are there.
    Q_INVOKABLE void submit();
    /// Asks for a fingerprint. Without the user's wish, that is done whenever they come to a locked velmo.
    Q_INVOKABLE void askForFingerprint();

    /// The keys were right, but the account doesn't open, for this reason.
    void show_open_failure(const QString& reason);

Q_SIGNALS:
    void changed();
    /// From now on it waits for the account to open.
    void unlocked(const velmo::UnlockedKeys& keys);
    /// There is no lock any more: the PIN was being turned off when velmo locked.
    void unneeded();

private:
    bool is_somebody_there() const { return m_watched && !m_away; }
    void take_presence(bool was_there);
    void clear_digits();
    void take(PinResult<UnlockedKeys> result);
    void take(FingerprintCheck::Outcome outcome);
    void use_quick_key();
    void wait_for(std::chrono::seconds time);
    std::optional<int> seconds_left() const;
    void say(const QString& message);

    using Clock = std::chrono::steady_clock;

    Locksmith* m_locksmith;
    bool m_scripted;
    bool m_watched;
    bool m_away = false;
    bool m_has_fingerprint = false;
    bool m_somebody_came = false; ///< since it locked
    bool m_opening = false;
    static constexpr int pin_length = 6;
    Secret<pin_length> m_pin; ///< as far as it has been typed
    int m_digits = 0;
    QString m_message;
    Clock::time_point m_locked_until{};
    QTimer m_countdown;
    std::unique_ptr<FingerprintCheck> m_fingerprint; ///< while it is asked for
};

} // namespace velmo
