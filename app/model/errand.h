#pragma once
#include "app/model/window_thread.h"
#include "messenger/chats.h"

#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// An action started by a button: whether it is still running, why it failed, and when it is done. Derive
/// from this class for the actions of some buttons:
///
///     void Deletion::deleteChat(const QString& chat) {
///         run(operations::delete_chat(m_app->messenger(), chat.toStdString()), "The chat couldn't be
///         deleted.");
///     }
class Errand : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("it belongs to what is done")
    Q_PROPERTY(bool busy READ busy NOTIFY changed)
    /// A short line; empty unless something went wrong.
    Q_PROPERTY(QString failure READ failure NOTIFY changed)

public:
    using QObject::QObject;

    bool busy() const { return m_busy; }
    const QString& failure() const { return m_failure; }

Q_SIGNALS:
    void changed();
    void done();

protected:
    /// One at a time: views offer no other action while this is busy.
    template <class T> void run(Operation<T> operation, const QString& failure) {
        run(std::move(operation), [failure](const MessengerError&) { return failure; });
    }
    /// Like run(), but the error determines the text.
    template <class T>
    void run(Operation<T> operation, std::function<QString(const MessengerError&)> failure) {
        set(true, {});
        when_done(std::move(operation), this, [this, failure = std::move(failure)](const Result<T>& result) {
            set(false, result ? QString() : failure(result.error()));
            if (result)
                Q_EMIT done();
        });
    }
    /// Like run(), but also uses the result.
    template <class T>
    void run(Operation<T> operation, const QString& failure,
             std::type_identity_t<std::function<void(const T&)>> next) {
        set(true, {});
        when_done(std::move(operation), this,
                  [this, failure, next = std::move(next)](const Result<T>& result) {
                      set(false, result ? QString() : failure);
                      if (result)
                          next(*result);
                  });
    }

    /// For what goes wrong before anything is started.
    void fail(const QString& failure) { set(m_busy, failure); }
    void forget_failure() { set(m_busy, {}); }

private:
    void set(bool busy, const QString& failure) {
        m_busy = busy;
        m_failure = failure;
        Q_EMIT changed();
    }

    bool m_busy = false;
    QString m_failure;
};

} // namespace velmo
