#pragma once
#include <QObject>

#include <functional>

namespace velmo {

/// Asks the user to prove by a fingerprint that it is them. The reader belongs to velmo only while it asks:
/// the desktop's own lock screen needs it too.
class FingerprintCheck : public QObject {
    Q_OBJECT

public:
    enum class Outcome {
        Confirmed,
        NotConfirmed, ///< three fingers that nobody knows
        NotSetUp,     ///< no reader, no service for it, or no finger that it knows
        Busy,         ///< another program uses the reader
        Failed,
    };

    /// Asks once. Deleting it gives the reader back.
    void begin();
    ~FingerprintCheck() override;

Q_SIGNALS:
    void finished(velmo::FingerprintCheck::Outcome outcome);

private Q_SLOTS:
    void take_status(const QString& result, bool done);

private:
    void claim(const QString& reader);
    void ask_for_finger();
    void finish(Outcome outcome);
    void give_back();

    QString m_reader; ///< empty while it isn't velmo's
    int m_tries_left = 3;
};

/// Whether this PC has a reader that knows a finger of the user's. Tells later, on the owner's thread.
void find_fingerprint(QObject* owner, std::function<void(bool there)> then);

} // namespace velmo
