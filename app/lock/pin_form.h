#pragma once
#include "app/lock/lock.h"
#include "platform/desktop/fingerprint.h"

namespace velmo {

/// A change to the lock, which the user confirms with their PIN. PinFormView.qml has the fields.
class PinForm : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Lock* lock MEMBER m_lock REQUIRED)
    Q_PROPERTY(Mode mode MEMBER m_mode REQUIRED)
    Q_PROPERTY(bool busy READ busy NOTIFY changed)
    /// Information for the user, on one line; may be empty.
    Q_PROPERTY(QString message READ message NOTIFY changed)

public:
    enum Mode {
        Set,
        Change,
        TurnOff,
        Fingerprint, ///< lets a fingerprint open the main account instead of its PIN
        Secret,      ///< creates a new secret account with its own PIN
    };
    Q_ENUM(Mode)

    using QObject::QObject;

    bool busy() const { return m_busy; }
    const QString& message() const { return m_message; }

    /// Whether all fields required for this change are filled in.
    Q_INVOKABLE bool isReady(const QString& current, const QString& pin, const QString& repeated) const;
    /// Makes the change, which continues even if the form is closed.
    Q_INVOKABLE void save(const QString& current, const QString& pin);
    /// The user is typing again, so the last error no longer matters.
    Q_INVOKABLE void forgetMessage() { say({}); }
    /// The text that a field receives when the user pastes.
    Q_INVOKABLE QString clipboard() const;

Q_SIGNALS:
    void changed();
    /// With a text that describes the result.
    void done(const QString& said);

private:
    struct Outcome {
        bool failed = false;
        QString text;
    };
    static Outcome outcome(Mode mode, const PinResult<void>& result);
    void run(std::move_only_function<PinResult<void>(Vault&)> change);
    void ask_for_fingerprint(const std::string& pin);
    void finish(const Outcome& outcome);
    void say(const QString& message);

    Lock* m_lock = nullptr;
    Mode m_mode = Set;
    bool m_busy = false;
    QString m_message;
    std::unique_ptr<FingerprintCheck> m_fingerprint;
};

} // namespace velmo
