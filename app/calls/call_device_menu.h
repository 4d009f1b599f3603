#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"
#include "messenger/call_media.h"

namespace velmo {

/// The microphones, speakers and cameras of this PC, and which of them calls use.
class CallDeviceMenu : public Errand {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the call has it")
    /// Each is { id, name, chosen }. The first entry is the system's default.
    Q_PROPERTY(QVariantList microphones READ microphones NOTIFY changed)
    Q_PROPERTY(QVariantList speakers READ speakers NOTIFY changed)
    /// Empty if there is no camera.
    Q_PROPERTY(QVariantList cameras READ cameras NOTIFY changed)

public:
    explicit CallDeviceMenu(AppModel& app) : m_app(&app) {}

    QVariantList microphones() const;
    QVariantList speakers() const;
    QVariantList cameras() const;

    /// Loads the lists again; found() is emitted when they are complete.
    Q_INVOKABLE void look();
    Q_INVOKABLE void chooseMicrophone(const QString& id);
    Q_INVOKABLE void chooseSpeaker(const QString& id);
    Q_INVOKABLE void chooseCamera(const QString& id);

Q_SIGNALS:
    void found();

private:
    AppModel* m_app;
    CallDevices m_devices;
};

} // namespace velmo
