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

/// What the window shows while velmo is locked: accepts a PIN digit by digit, or a fingerprint, and provides
/// the keys they open. LockView.qml shows it.
class LockScreen : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the shell makes it when it locks")
    /// The number of typed digits.
    Q_PROPERTY(int digits READ digits NOTIFY changed)
    /// Information for the user, on one line; may be empty.
    Q_PROPERTY(QString status READ status NOTIFY changed)
    /// Whether digits are accepted.
    Q_PROPERTY(bool ready READ is_ready NOTIFY changed)
    Q_PROPERTY(bool hasFingerprint READ has_fingerprint NOTIFY changed)
    /// Whether the window is in front.
    Q_PROPERTY(bool watched READ watched WRITE set_watched NOTIFY changed)

public:
    /// A script takes the user's place, and isn't asked for a fingerprint.
    LockScreen(Locksmith& locksmith, bool watched, bool scripted);

    int digits() const { return m_digits; }
    QString status() const;
    bool is_ready() const { return !m_opening && !seconds_left(); }
    bool has_fingerprint() const { return m_has_fingerprint; }
    bool watched() const { return m_watched; }
    void set_watched(bool watched);
    /// The desktop's own lock screen is active, or the PC is asleep.
    void set_away(bool away);

    /// Accepts the digits in a text one by one. The sixth starts the check. For the scan code, see
    /// typed_into_pin().
    Q_INVOKABLE void type(const QString& text, quint32 scan_code = 0);
    Q_INVOKABLE void deleteDigit();
    /// Starts the check once there are six digits.
    Q_INVOKABLE void submit();
    /// Asks for a fingerprint. This also happens automatically whenever the user returns to a locked velmo.
    Q_INVOKABLE void askForFingerprint();

    /// The keys were right, but the account couldn't be opened for this reason.
    void show_open_failure(const QString& reason);

Q_SIGNALS:
    void changed();
    /// The lock screen now waits until the account has been opened.
    void unlocked(const velmo::UnlockedKeys& keys);
    /// There is no lock any more: velmo was locked while the PIN was being removed.
    void unneeded();

private:
    bool is_somebody_there() const { return m_watched && !m_away; }
    void take_presence(bool was_there);
    void clear_digits();
    void on(PinResult<UnlockedKeys> result);
    void on(FingerprintCheck::Outcome outcome);
    void use_quick_key();
    void hand_over(const UnlockedKeys& keys);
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
    Secret<pin_length> m_pin; ///< the digits typed so far
    int m_digits = 0;
    QString m_message;
    Clock::time_point m_locked_until{};
    QTimer m_countdown;
    std::unique_ptr<FingerprintCheck> m_fingerprint; ///< exists while a fingerprint is requested
};

} // namespace velmo
