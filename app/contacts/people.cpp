#include "app/contacts/people.h"

#include "app/locale/dates.h"
#include "app/locale/texts.h"
#include "core/text.h"
#include "messenger/contacts.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <set>

namespace velmo {
namespace {

QString name_or(const std::string& name, const char* otherwise) {
    const QString shown = one_line(name);
    return shown.isEmpty() ? otherwise : shown;
}

PersonRow row_of(const Person& person) {
    PersonRow row;
    row.account = QString::fromStdString(person.account);
    row.named = person.alias.has_value();
    row.blocked = person.state == ContactState::Blocked;
    row.request = person.state == ContactState::Request;
    return row;
}

PersonRow contact_row(const Person& person, const AppModel& app, People::Who who) {
    PersonRow row = row_of(person);
    row.name = name_or(person.display_name, "Unknown");
    row.presence = app.presence_of(person.account);
    if (const QString presence = app.presenceLine(row.account); !presence.isEmpty())
        row.lines += presence;
    if (who != People::Everybody)
        return row;
    if (person.alias && !person.name.empty() && person.name != person.display_name)
        row.lines += "Calls themselves " + in_its_own_direction(one_line(person.name));
    if (person.state == ContactState::Blocked)
        row.lines += "Blocked";
    if (person.state == ContactState::Pending)
        row.lines += "Waiting for them to accept";
    return row;
}

PersonRow request_row(const Person& person) {
    PersonRow row = row_of(person);
    row.name = name_or(person.name, "Someone");
    row.lines = {"Wants to add you as a contact · " + locale::relative_time(person.added_at)};
    return row;
}

PersonRow pending_row(const Person& person) {
    PersonRow row = row_of(person);
    row.name = name_or(person.display_name, "Request sent");
    row.lines = {QString("Sent %1 · waiting for them to accept").arg(locale::relative_time(person.added_at))};
    return row;
}

PersonRow invitation_row(const GroupSummary& group) {
    PersonRow row;
    row.account = QString::fromStdString(group.id);
    row.name = one_line(group.title);
    row.lines = {QString("%1 added you · %2 people")
                     .arg(in_its_own_direction(name_or(group.inviter_name, "Someone")))
                     .arg(group.member_count)};
    row.invitation = true;
    row.inviter = QString::fromStdString(group.invited_by.value_or(""));
    return row;
}

/// Groups all rows on one card.
std::vector<PersonRow> card(std::vector<PersonRow> rows, const QString& heading = {},
                            const QString& footnote = {}) {
    if (rows.empty())
        return rows;
    rows.front().starts_card = true;
    rows.front().heading = heading;
    rows.back().ends_card = true;
    rows.back().footnote = footnote;
    return rows;
}

} // namespace

void People::componentComplete() {
    connect(m_app, &AppModel::contactsChanged, this, &People::read);
    connect(m_app, &AppModel::refreshed, this, &People::read);
    if (m_who == Waiting)
        connect(m_app, &AppModel::chatsChanged, this, &People::show);
    connect(m_app, &AppModel::presenceChanged, this, &People::show_presence);
    connect(m_app, &AppModel::minutePassed, this, &People::show);
    read();
}

/// If the people can't be read, the list on screen stays as it is.
void People::read() {
    if (m_who == Waiting)
        return show();
    std::vector<Person> people;
    for (const auto state : {ContactState::Active, ContactState::Pending, ContactState::Blocked}) {
        if (m_who != Everybody && state != ContactState::Active)
            continue;
        auto some = views::contacts_in_state(m_app->messenger(), state);
        if (!some)
            return;
        std::ranges::move(*some, std::back_inserter(people));
    }
    m_leaves_out = std::erase_if(people, [this](const Person& person) {
                       return m_without.contains(QString::fromStdString(person.account));
                   }) > 0;
    Q_EMIT leavesOutChanged();
    std::multimap<std::string, Person> by_name;
    for (Person& person : people)
        by_name.emplace(text::lower(person.display_name), std::move(person));
    std::ranges::move(by_name | std::views::values, people.begin());
    const auto before = std::exchange(m_people, std::move(people));
    show();
    std::set<std::string_view> listed;
    for (const Person& person : m_people)
        listed.insert(person.account);
    for (const Person& person : before)
        if (!listed.contains(person.account))
            Q_EMIT gone(QString::fromStdString(person.account));
}

void People::show() { m_rows.show(m_who == Waiting ? rows_of_requests() : rows_of_contacts()); }

/// Updates a single row, because after connecting this is called once for everybody who is online.
void People::show_presence(const QString& account) {
    const auto person = std::ranges::find(m_people, account.toStdString(), &Person::account);
    if (person == m_people.end())
        return;
    const auto place = person - m_people.begin();
    const PersonRow& shown = m_rows.rows()[place];
    PersonRow row = contact_row(*person, *m_app, m_who);
    row.heading = shown.heading;
    row.footnote = shown.footnote;
    row.starts_card = shown.starts_card;
    row.ends_card = shown.ends_card;
    m_rows.set(place, std::move(row));
}

std::vector<PersonRow> People::rows_of_contacts() const {
    std::vector<PersonRow> rows;
    rows.reserve(m_people.size());
    for (const Person& person : m_people)
        rows.push_back(contact_row(person, *m_app, m_who));
    const QString count = QString("%1 contact%2").arg(rows.size()).arg(rows.size() == 1 ? "" : "s");
    return card(std::move(rows), m_who == Everybody ? count : m_heading, m_footnote);
}

std::vector<PersonRow> People::rows_of_requests() const {
    std::vector<PersonRow> requests;
    std::ranges::transform(m_app->requests(), std::back_inserter(requests), request_row);
    requests = card(std::move(requests), "Want to add you",
                    "Names are what people call themselves. Once you accept, they can message you and see "
                    "when you're online.");
    std::vector<PersonRow> invitations;
    std::ranges::transform(m_app->invites(), std::back_inserter(invitations), invitation_row);
    invitations = card(std::move(invitations), "Groups",
                       "Join to see the group and its messages. Declining tells the group you left.");
    std::ranges::move(invitations, std::back_inserter(requests));
    std::vector<PersonRow> pending;
    std::ranges::transform(m_app->pending(), std::back_inserter(pending), pending_row);
    pending = card(std::move(pending), "Sent",
                   "They become a contact once they accept. Links don't carry a name, so they show once they "
                   "accept.");
    std::ranges::move(pending, std::back_inserter(requests));
    return requests;
}

} // namespace velmo
