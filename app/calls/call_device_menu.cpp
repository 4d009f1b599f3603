/*
 * Builds the device lists for a call's menu from the last snapshot that look() has fetched, and
 * passes the user's choices to the messenger. An empty id stands for the system's default in both
 * directions: with_system_choice() puts it into the list and choice() turns it back into no value.
 */
#include "app/calls/call_device_menu.h"

#include "app/locale/texts.h"

#include <algorithm>

namespace velmo {
namespace {

QVariantMap entry(const QString& id, const QString& name, bool chosen) {
    return {{"id", id}, {"name", name}, {"chosen", chosen}};
}

QVariantList entries(const std::vector<MediaDevice>& devices, const std::optional<std::string>& chosen) {
    QVariantList list;
    for (const MediaDevice& device : devices) {
        // A device without an id is left out, because choosing it would mean the system's default.
        if (!device.id.empty())
            list.push_back(
                entry(QString::fromStdString(device.id), one_line(device.name), device.id == chosen));
    }
    return list;
}

QVariantList with_system_choice(const std::vector<MediaDevice>& devices,
                                const std::optional<std::string>& chosen) {
    // If a chosen device is missing from the list, no entry is marked, not even the default.
    return QVariantList{entry({}, "System default", !chosen)} + entries(devices, chosen);
}

std::optional<std::string> choice(const QString& id) {
    return id.isEmpty() ? std::nullopt : std::optional(id.toStdString());
}

} // namespace

QVariantList CallDeviceMenu::microphones() const {
    return with_system_choice(m_devices.microphones, m_devices.microphone);
}

QVariantList CallDeviceMenu::speakers() const {
    return with_system_choice(m_devices.speakers, m_devices.speaker);
}

/// While the chosen camera is missing, the first one replaces it.
QVariantList CallDeviceMenu::cameras() const {
    const auto& cameras = m_devices.cameras;
    if (cameras.empty())
        return {};
    // Without a choice the first camera is marked as well. Only the mark differs: m_devices keeps
    // the stored choice.
    const bool is_there =
        m_devices.camera && std::ranges::find(cameras, *m_devices.camera, &MediaDevice::id) != cameras.end();
    return entries(cameras, is_there ? *m_devices.camera : cameras.front().id);
}

void CallDeviceMenu::look() {
    run(views::call_devices(m_app->messenger()), {}, [this](const CallDevices& devices) {
        m_devices = devices;
        Q_EMIT changed();
        Q_EMIT found();
    });
}

// The choosing methods don't touch m_devices, so the mark moves only after the next look().
void CallDeviceMenu::chooseMicrophone(const QString& id) {
    operations::choose_microphone(m_app->messenger(), choice(id));
}

void CallDeviceMenu::chooseSpeaker(const QString& id) {
    operations::choose_speaker(m_app->messenger(), choice(id));
}

void CallDeviceMenu::chooseCamera(const QString& id) {
    operations::choose_camera(m_app->messenger(), choice(id));
}

} // namespace velmo
