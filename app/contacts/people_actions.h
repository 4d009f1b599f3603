#pragma once
#include "app/home/home.h"

namespace velmo {

/// Actions on people. Lists show the result once it is done; errors appear in the home's notice, even if the
/// page has been closed.
class PeopleActions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Home* home MEMBER m_home REQUIRED)

public:
    using QObject::QObject;

    Messenger& messenger() const { return m_home->app()->messenger(); }

    /// Makes them a contact and then opens the chat with them, unless the user has left the page.
    Q_INVOKABLE void accept(const QString& account);
    Q_INVOKABLE void decline(const QString& account);
    /// Withdraws the user's own request.
    Q_INVOKABLE void cancel(const QString& account);
    Q_INVOKABLE void block(const QString& account);
    Q_INVOKABLE void unblock(const QString& account);
    /// Sets the name that the user gives somebody; a blank one restores their own.
    Q_INVOKABLE void setAlias(const QString& account, const QString& alias);
    /// Sets whether files from somebody are saved in their folder.
    Q_INVOKABLE void saveFiles(const QString& account, bool on);
    Q_INVOKABLE void showFolder(const QString& account);

    // For an invitation to a group.
    /// Joins the group and then opens its chat, like accept().
    Q_INVOKABLE void join(const QString& group);
    Q_INVOKABLE void declineInvitation(const QString& group);
    /// Blocks the sender and declines the invitation.
    Q_INVOKABLE void blockInviter(const QString& inviter, const QString& group);

Q_SIGNALS:
    void blocked(const QString& account);

private:
    /// Reports a failure; on success, continues if the page is still there.
    void run(Operation<> operation, const QString& failure, std::function<void()> next = [] {});

    Home* m_home = nullptr;
};

} // namespace velmo
