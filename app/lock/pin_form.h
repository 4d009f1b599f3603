#pragma once
#include "app/lock/lock.h"
#include "platform/desktop/fingerprint.h"

namespace velmo {

/// One change to the lock, which the user confirms by their PIN. PinFormView.qml has the fields.
class PinForm : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Lock* lock MEMBER m_lock REQUIRED)
    Q_PROPERTY(Mode mode MEMBER m_mode REQUIRED)
    Q_PROPERTY(bool busy READ busy NOTIFY changed)
    /// What the user should know, in one line; may be empty.
    Q_PROPERTY(QString message READ message NOTIFY changed)

public:
    enum Mode {
        Set,
        Change,
        TurnOff,
        Fingerprint, ///< a fingerprint opens the main account in the place of its PIN
        Secret,      ///< a new secret account, with a PIN of its own
    };
    Q_ENUM(Mode)

    using QObject::QObject;

    bool busy() const { return m_busy; }
    const QString& message() const { return m_message; }

    /// Whether the fields that this change needs are filled.
    Q_INVOKABLE bool isReady(const QString& current, const QString& pin, const QString& repeated) const;
    /// Makes the change, which goes on when the form closes meanwhile.
    Q_INVOKABLE void save(const QString& current, const QString& pin);
    /// The user writes on: the last failure doesn't matter any more.
    Q_INVOKABLE void forgetMessage() { say({}); }
    /// What a field takes when somebody pastes.
    Q_INVOKABLE QString clipboard() const;

Q_SIGNALS:
    void changed();
    /// With what there is to say about it.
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
