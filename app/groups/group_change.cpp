#include "app/groups/group_change.h"

#include "app/locale/texts.h"
#include "messenger/limits.h"

namespace velmo {
namespace {

QString failure_of(const MessengerError& error) {
    switch (error.kind()) {
    case MessengerError::NotAllowed:
        return "Only the owner and admins can do that.";
    case MessengerError::TooMany:
        return QString("A group has up to %1 people.").arg(largest_group);
    default:
        return "Something went wrong. Try again.";
    }
}

} // namespace

void GroupChange::rename(const QString& typed) {
    const std::string title = typed.trimmed().toStdString();
    const auto& group = m_group->summary();
    if (!is_blank(typed) && group && group->can_manage && !group->left && group->title != title)
        start(operations::rename_group(messenger(), id(), title));
}

void GroupChange::add(const QStringList& accounts) {
    std::vector<AccountId> chosen;
    for (const QString& account : accounts)
        chosen.push_back(account.toStdString());
    start(operations::add_members(messenger(), id(), std::move(chosen)));
}

void GroupChange::remove(const QString& account) {
    start(operations::remove_member(messenger(), id(), account.toStdString()));
}

void GroupChange::setAdmin(const QString& account, bool admin) {
    start(operations::set_member_role(messenger(), id(), account.toStdString(), admin));
}

void GroupChange::setHistory(bool history) {
    start(operations::set_group_history(messenger(), id(), history));
}

void GroupChange::setTimer(int seconds) { start(operations::set_timer(messenger(), id(), seconds)); }

void GroupChange::leave() { start(operations::leave_group(messenger(), id())); }

void GroupChange::start(Operation<> operation) { run(std::move(operation), failure_of); }

} // namespace velmo
