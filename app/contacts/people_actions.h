#pragma once
#include "app/home/home.h"

namespace velmo {

/// What the user does with people. The lists show it once it is done; what fails is said in the home's
/// notice, also when the page that asked is gone.
class PeopleActions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Home* home MEMBER m_home REQUIRED)

public:
    using QObject::QObject;

    Messenger& messenger() const { return m_home->app()->messenger(); }

    /// Makes them a contact, and then opens the chat with them: unless the user has left the page meanwhile.
    Q_INVOKABLE void accept(const QString& account);
    Q_INVOKABLE void decline(const QString& account);
    /// Withdraws the user's own request.
    Q_INVOKABLE void cancel(const QString& account);
    Q_INVOKABLE void block(const QString& account);
    Q_INVOKABLE void unblock(const QString& account);
    /// The user's own name for somebody; a blank one brings back theirs.
    Q_INVOKABLE void setAlias(const QString& account, const QString& alias);
    /// Whether files from somebody are saved into their folder.
    Q_INVOKABLE void saveFiles(const QString& account, bool on);
    Q_INVOKABLE void showFolder(const QString& account);

    // An invitation to a group.
    /// Opens its chat then, as accept() does.
    Q_INVOKABLE void join(const QString& group);
    Q_INVOKABLE void declineInvitation(const QString& group);
    /// Blocks who sent it, and declines it.
    Q_INVOKABLE void blockInviter(const QString& inviter, const QString& group);

Q_SIGNALS:
    void blocked(const QString& account);

private:
    /// Says it when that fails, and goes on when it succeeds and the page is still there.
    void run(Operation<> operation, const QString& failure, std::function<void()> next = [] {});

    Home* m_home = nullptr;
};

} // namespace velmo
