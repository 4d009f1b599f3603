#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"

namespace velmo {

/// Asks the user of a new account for their name, and connects once there is one.
class Onboarding : public Errand {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("a new account's home has it")

public:
    explicit Onboarding(AppModel& app, QObject* parent = nullptr);

    /// Saves the name, unless it is blank.
    Q_INVOKABLE void submit(const QString& name);

private:
    AppModel* m_app;
};

} // namespace velmo
