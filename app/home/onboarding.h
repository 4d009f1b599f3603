#pragma once
#include "app/model/app_model.h"

namespace velmo {

/// A new account asks for the user's name, and connects once it has one.
class Onboarding : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("a new account's home has it")
    /// The name is being saved.
    Q_PROPERTY(bool busy READ busy NOTIFY changed)
    /// Why the name wasn't saved; empty as long as nothing went wrong.
    Q_PROPERTY(QString error READ error NOTIFY changed)

public:
    explicit Onboarding(AppModel& app, QObject* parent = nullptr) : QObject(parent), m_app(&app) {}

    bool busy() const { return m_busy; }
    const QString& error() const { return m_error; }

    /// Saves the name. A blank one doesn't count.
    Q_INVOKABLE void submit(const QString& name);

Q_SIGNALS:
    void changed();
    void done();

private:
    AppModel* m_app;
    bool m_busy = false;
    QString m_error;
};

} // namespace velmo
