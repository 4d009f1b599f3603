#pragma once
#include "app/lock/lock.h"
#include "core/secret.h"
#include "platform/desktop/fingerprint.h"

namespace velmo {

/// What is typed into a field for a PIN. It is wiped after use, while QML's texts stay in memory.
class TypedPin : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("belongs to a PinForm")
    Q_PROPERTY(int length READ length NOTIFY changed)

public:
    using QObject::QObject;

    int length() const { return m_length; }
    /// Takes only digits and, like the lock screen, no more than a PIN has. For the scan code, see
    /// typed_into_pin().
    Q_INVOKABLE void type(const QString& text, quint32 scan_code = 0);
    Q_INVOKABLE void paste();
    Q_INVOKABLE void erase(); ///< the last character
    Q_INVOKABLE void clear();

    /// Nothing unless it is complete.
    std::optional<Secret<6>> pin() const;

Q_SIGNALS:
    void changed();
    /// Something else than digits was typed.
    void refused();

private:
    Secret<6> m_characters;
    int m_length = 0;
};

/// A change to the lock, which the user confirms with their PIN. PinFormView.qml has the fields.
class PinForm : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Lock* lock MEMBER m_lock REQUIRED)
    Q_PROPERTY(Mode mode MEMBER m_mode REQUIRED)
    Q_PROPERTY(TypedPin* current READ current CONSTANT)
    Q_PROPERTY(TypedPin* pin READ pin CONSTANT)
    Q_PROPERTY(TypedPin* repeated READ repeated CONSTANT)
    /// Whether all fields required for this change are filled in.
    Q_PROPERTY(bool ready READ ready NOTIFY changed)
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

    PinForm();

    TypedPin* current() { return &m_current; }
    TypedPin* pin() { return &m_pin; }
    TypedPin* repeated() { return &m_repeated; }
    bool ready() const;
    bool busy() const { return m_busy; }
    const QString& message() const { return m_message; }

    /// Makes the change, which continues even if the form is closed.
    Q_INVOKABLE void save();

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
    void ask_for_fingerprint(const velmo::Secret<6>& pin);
    void finish(const Outcome& outcome);
    void say(const QString& message);

    Lock* m_lock = nullptr;
    Mode m_mode = Set;
    TypedPin m_current, m_pin, m_repeated;
    bool m_busy = false;
    QString m_message;
    std::unique_ptr<FingerprintCheck> m_fingerprint;
};

} // namespace velmo
