#include "platform/desktop/fingerprint.h"

#include "platform/desktop/bus_call.h"

#include <QCoreApplication>
#include <QDBusObjectPath>
#include <QPointer>

#include <utility>

namespace velmo {

namespace {

constexpr auto service = "net.reactivated.Fprint";
constexpr auto manager = "net.reactivated.Fprint.Manager";
constexpr auto manager_path = "/net/reactivated/Fprint/Manager";
constexpr auto device = "net.reactivated.Fprint.Device";
constexpr auto this_user = "";
constexpr auto any_finger = "any";

template <class Then>
void call(QObject* owner, const QString& path, const char* interface, const char* method,
          const QVariantList& arguments, Then then) {
    auto request = QDBusMessage::createMethodCall(service, path, interface, method);
    request.setArguments(arguments);
    call_on_bus(QDBusConnection::systemBus(), owner, request, std::move(then));
}

void send(const QString& reader, const char* method) {
    QDBusConnection::systemBus().send(QDBusMessage::createMethodCall(service, reader, device, method));
}

/// Finds a reader that has a finger of this user enrolled; otherwise passes on the error that says why there
/// is none.
template <class Then> void find_reader(QObject* owner, const Then& then) {
    call(owner, manager_path, manager, "GetDefaultDevice", {},
         [owner, then](const QDBusPendingReply<QDBusObjectPath>& found) {
             if (found.isError())
                 return then(QString(), found.error());
             const auto reader = found.value().path();
             call(owner, reader, device, "ListEnrolledFingers", {this_user},
                  [reader, then](const QDBusPendingCall& fingers) { then(reader, fingers.error()); });
         });
}

FingerprintCheck::Outcome outcome_of(const QDBusError& error) {
    using enum FingerprintCheck::Outcome;
    const auto name = error.name();
    if (name.endsWith(".AlreadyInUse"))
        return Busy;
    return name.endsWith(".NoSuchDevice") || name.endsWith(".NoEnrolledPrints") ||
                   name.endsWith(".ServiceUnknown") || error.type() == QDBusError::Disconnected
               ? NotSetUp
               : Failed;
}

} // namespace

void FingerprintCheck::begin() {
    find_reader(this, [this](const QString& reader, const QDBusError& error) {
        error.isValid() ? finish(outcome_of(error)) : claim(reader);
    });
}

/// Waits for the answer even if the check has been deleted: a reader that is claimed afterwards must be
/// released, and its service refuses that any earlier.
void FingerprintCheck::claim(const QString& reader) {
    call(qApp, reader, device, "Claim", {this_user},
         [check = QPointer(this), reader](const QDBusPendingCall& claimed) {
             if (!check) {
                 if (!claimed.isError())
                     send(reader, "Release");
             } else if (claimed.isError()) {
                 check->finish(outcome_of(claimed.error()));
             } else {
                 check->m_reader = reader;
                 QDBusConnection::systemBus().connect(service, reader, device, "VerifyStatus", check,
                                                      SLOT(take_status(QString, bool)));
                 check->ask_for_finger();
             }
         });
}

void FingerprintCheck::ask_for_finger() {
    call(this, m_reader, device, "VerifyStart", {any_finger}, [this](const QDBusPendingCall& started) {
        if (started.isError())
            finish(outcome_of(started.error()));
    });
}

void FingerprintCheck::take_status(const QString& result, bool done) {
    if (m_reader.isEmpty() || !done) // the finger was too quick: the reader asks again by itself
        return;
    if (result == "verify-match")
        return finish(Outcome::Confirmed);
    if (result != "verify-no-match")
        return finish(Outcome::Failed);
    if (--m_tries_left == 0)
        return finish(Outcome::NotConfirmed);
    call(this, m_reader, device, "VerifyStop", {}, [this](const QDBusPendingCall&) {
        if (!m_reader.isEmpty())
            ask_for_finger();
    });
}

void FingerprintCheck::finish(Outcome outcome) {
    give_back();
    Q_EMIT finished(outcome);
}

void FingerprintCheck::give_back() {
    if (m_reader.isEmpty())
        return;
    const auto reader = std::exchange(m_reader, {});
    send(reader, "VerifyStop");
    send(reader, "Release");
}

FingerprintCheck::~FingerprintCheck() { give_back(); }

void find_fingerprint(QObject* owner, std::function<void(bool)> then) {
    find_reader(
        owner, [then = std::move(then)](const QString&, const QDBusError& error) { then(!error.isValid()); });
}

} // namespace velmo
