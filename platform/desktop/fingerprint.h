#pragma once
#include <QObject>

#include <functional>

namespace velmo {

/// Asks the user to confirm their identity by a fingerprint. The reader is claimed only while asking, because
/// the desktop's lock screen needs it too.
class FingerprintCheck : public QObject {
    Q_OBJECT

public:
    enum class Outcome {
        Confirmed,
        NotConfirmed, ///< three fingers that weren't recognised
        NotSetUp,     ///< there is no reader, no service for it, or no enrolled finger
        Busy,         ///< another program is using the reader
        Failed,
    };

    /// Asks once. Deleting the object releases the reader.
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

    QString m_reader; ///< empty unless velmo has claimed one
    int m_tries_left = 3;
};

/// Finds out whether this PC has a reader with an enrolled finger of the user. The answer comes later, on the
/// owner's thread.
void find_fingerprint(QObject* owner, std::function<void(bool there)> then);

} // namespace velmo
