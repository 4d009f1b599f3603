#include "app/groups/group_sync.h"

#include "app/locale/texts.h"

namespace velmo {

using Stage = events::SyncProgressChanged::Stage;

GroupSync::GroupSync(QObject* parent) : QObject(parent) {
    m_done.setSingleShot(true);
    m_done.setInterval(std::chrono::seconds(4));
    connect(&m_done, &QTimer::timeout, this, &GroupSync::changed);
}

void GroupSync::follow(Group* group) {
    m_group = group;
    connect(group, &Group::changed, this, &GroupSync::changed);
    connect(group, &Group::chatChanged, this, [this] {
        m_done.stop();
        Q_EMIT changed();
    });
    if (group->app())
        follow_app();
    else
        connect(group, &Group::appChanged, this, &GroupSync::follow_app);
}

void GroupSync::follow_app() {
    connect(m_group->app(), &AppModel::syncChanged, this, &GroupSync::on_sync_changed);
    Q_EMIT changed();
}

void GroupSync::on_sync_changed(const QString& group) {
    if (group != m_group->chat())
        return;
    if (progress()->stage == Stage::Done)
        m_done.start();
    Q_EMIT changed();
}

const events::SyncProgressChanged* GroupSync::progress() const {
    return m_group && m_group->exists() ? m_group->app()->sync_of(m_group->chat().toStdString()) : nullptr;
}

QString GroupSync::name_of_peer() const {
    const GroupMember* peer = m_group->member(progress()->peer.value_or(""));
    const QString name = peer ? one_line(peer->name) : QString();
    return name.isEmpty() ? "a member" : in_its_own_direction(name);
}

QString GroupSync::line() const {
    const auto* now = progress();
    if (!now || m_group->left())
        return {};
    switch (now->stage) {
    case Stage::Recent:
        return QString("Catching up from %1…").arg(name_of_peer());
    case Stage::Earlier:
        return QString("Getting earlier messages from %1 · %2").arg(name_of_peer()).arg(now->count);
    case Stage::Received:
        return "Getting files…";
    case Stage::Done:
        return !m_done.isActive() || now->count == 0
                   ? QString()
                   : QString("Caught up · %1 message%2").arg(now->count).arg(now->count == 1 ? "" : "s");
    case Stage::NobodyOnline:
        return "Earlier messages and files come from members once one is online.";
    }
    return {};
}

QString GroupSync::symbol() const {
    const auto* now = progress();
    if (!now)
        return {};
    switch (now->stage) {
    case Stage::Recent:
    case Stage::Earlier:
    case Stage::Received:
        return "refresh-cw";
    case Stage::Done:
        return "circle-check";
    case Stage::NobodyOnline:
        return "clock";
    }
    return {};
}

QString GroupSync::status() const {
    const auto* now = progress();
    if (!now)
        return "Up to date";
    switch (now->stage) {
    case Stage::Recent:
    case Stage::Earlier:
        return QString("Catching up… %1").arg(now->count);
    case Stage::Received:
        return "Getting files…";
    case Stage::Done:
        return "Up to date";
    case Stage::NobodyOnline:
        return "Waiting for a member to be online";
    }
    return {};
}

bool GroupSync::can_catch_up() const {
    const auto* now = progress();
    const bool runs = now && (now->stage == Stage::Recent || now->stage == Stage::Earlier);
    return m_group && !m_group->left() && m_group->online_count() > 1 && !runs;
}

void GroupSync::catchUp() {
    operations::catch_up(m_group->app()->messenger(), m_group->chat().toStdString());
}

} // namespace velmo
