#include "app/contacts/people_actions.h"

#include "app/model/window_thread.h"
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/groups.h"
#include "platform/desktop/opening.h"

namespace velmo {
namespace {

/// Works even if the page that asked for it has closed by then.
void decline_invitation(Home& home, const QString& group) {
    when_done(operations::decline_invite(home.app()->messenger(), group.toStdString()), &home,
              [&home](const Result<>& declined) {
                  if (!declined)
                      home.showNotice("Couldn't decline the invitation.");
              });
}

} // namespace

void PeopleActions::accept(const QString& account) {
    run(operations::accept_request(messenger(), account.toStdString()), "Couldn't accept the request.",
        [this, account] { m_home->openChatWith(account); });
}

void PeopleActions::decline(const QString& account) {
    run(operations::decline_request(messenger(), account.toStdString()), "Couldn't decline the request.");
}

void PeopleActions::cancel(const QString& account) {
    run(operations::cancel_request(messenger(), account.toStdString()), "Couldn't withdraw the request.");
}

void PeopleActions::block(const QString& account) {
    run(operations::block(messenger(), account.toStdString()), "Couldn't block them.",
        [this, account] { Q_EMIT blocked(account); });
}

void PeopleActions::unblock(const QString& account) {
    run(operations::unblock(messenger(), account.toStdString()), "Couldn't unblock them.");
}

void PeopleActions::setAlias(const QString& account, const QString& alias) {
    run(operations::set_alias(messenger(), account.toStdString(), alias.toStdString()),
        "Couldn't save that name.");
}

void PeopleActions::join(const QString& group) {
    run(operations::join_group(messenger(), group.toStdString()), "Couldn't join the group.",
        [this, group] { m_home->openChat(group); });
}

void PeopleActions::declineInvitation(const QString& group) { decline_invitation(*m_home, group); }

void PeopleActions::blockInviter(const QString& inviter, const QString& group) {
    if (inviter.isEmpty())
        return declineInvitation(group);
    when_done(operations::block(messenger(), inviter.toStdString()), m_home,
              [home = m_home, group](const Result<>& blocked) {
                  if (blocked)
                      decline_invitation(*home, group);
                  else
                      home->showNotice("Couldn't block them.");
              });
}

void PeopleActions::saveFiles(const QString& account, bool on) {
    run(operations::set_saves_files_of(messenger(), account.toStdString(), on), "Couldn't change that.");
}

void PeopleActions::showFolder(const QString& account) {
    when_done(operations::folder_of(messenger(), account.toStdString()), m_home,
              [home = m_home](const Result<std::filesystem::path>& folder) {
                  if (!folder || !open_file(*folder))
                      home->showNotice("Couldn't open their folder.");
              });
}

void PeopleActions::run(Operation<> operation, const QString& failure, std::function<void()> next) {
    // A closed page continues to exist for a moment, so this also checks that it is still the open one.
    const auto is_there = [home = m_home, page = m_home->page(), self = QPointer(this)] {
        return self && home->page() == page;
    };
    when_done(std::move(operation), m_home,
              [home = m_home, is_there, failure, next = std::move(next)](const Result<>& done) {
                  if (!done)
                      home->showNotice(failure);
                  else if (is_there())
                      next();
              });
}

} // namespace velmo
