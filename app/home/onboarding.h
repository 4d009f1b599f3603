#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"

namespace velmo {

/// A new account asks for the user's name, and connects once it has one.
class Onboarding : public Errand {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("a new account's home has it")

public:
    explicit Onboarding(AppModel& app, QObject* parent = nullptr);

    /// Saves the name. A blank one doesn't count.
    Q_INVOKABLE void submit(const QString& name);

private:
    AppModel* m_app;
};

} // namespace velmo
