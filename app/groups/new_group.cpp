#include "app/groups/new_group.h"

#include "app/locale/texts.h"
#include "messenger/limits.h"

namespace velmo {

NewGroup::NewGroup(QObject* parent) : Errand(parent) {
    m_members.setProperty("most", static_cast<int>(largest_group) - 1); // the user is one of them
    connect(&m_members, &Picks::changed, this, &NewGroup::edited);
    connect(this, &Errand::changed, this, &NewGroup::edited);
}

bool NewGroup::can_create() const { return !busy() && !is_blank(m_title) && !m_members.accounts().isEmpty(); }

void NewGroup::create() {
    if (!can_create())
        return;
    std::vector<AccountId> members;
    for (const QString& account : m_members.accounts())
        members.push_back(account.toStdString());
    run(operations::create_group(m_home->app()->messenger(), m_title.trimmed().toStdString(),
                                 std::move(members), m_history),
        "Couldn't create the group", [this](const std::string& group) {
            if (m_home->page() == Home::NewGroup)
                m_home->openChat(QString::fromStdString(group));
        });
}

} // namespace velmo
