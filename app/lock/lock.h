#pragma once
#include "app/lock/locksmith.h"
#include "app/model/app_model.h"

namespace velmo {

/// The lock of velmo as used by its pages, and the accounts behind it: the ordinary one, and perhaps a secret
/// one with its own PIN. The window has one of these, which remains while accounts are locked.
class Lock : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the shell has it")
    Q_PROPERTY(bool hasPin READ has_pin NOTIFY changed)
    /// A fingerprint can open the main account instead of its PIN.
    Q_PROPERTY(bool hasQuickUnlock READ has_quick_unlock NOTIFY changed)
    /// This PC has a reader with an enrolled finger of the user.
    Q_PROPERTY(bool knowsFingerprint READ knows_fingerprint NOTIFY changed)
    /// A LockTiming.
    Q_PROPERTY(int timing READ timing NOTIFY changed)
    Q_PROPERTY(bool secretOpen READ secret_open NOTIFY changed)
    /// The window shows the secret account rather than the main one.
    Q_PROPERTY(bool secretShown READ secret_shown NOTIFY changed)

public:
    Lock(Locksmith& locksmith, bool scripted) : m_locksmith(&locksmith), m_scripted(scripted) {}

    Locksmith& locksmith() const { return *m_locksmith; }
    bool scripted() const { return m_scripted; }
    bool has_pin() const { return m_locksmith->vault().has_pin(); }
    bool has_quick_unlock() const { return m_locksmith->vault().has_quick_unlock(); }
    bool knows_fingerprint() const { return m_knows_fingerprint; }
    int timing() const;
    bool secret_open() const { return m_secret_open; }
    bool secret_shown() const { return m_secret_shown; }

    /// Sets which accounts are open. The main account's settings apply to both.
    void set_accounts(AppModel* main, bool secret_open, bool secret_shown);

    Q_INVOKABLE void lockNow() { Q_EMIT wanted(); }
    Q_INVOKABLE void showAccount(bool secret) { Q_EMIT accountWanted(secret); }
    /// Deletes all open accounts, on the server and here.
    Q_INVOKABLE void deleteAccounts() { Q_EMIT deletionWanted(); }
    Q_INVOKABLE void setTiming(int timing);
    Q_INVOKABLE void turnOffQuickUnlock();
    /// Checks whether the user has enrolled a finger by now.
    Q_INVOKABLE void lookForFingerprint();

Q_SIGNALS:
    void changed();
    void wanted();
    void accountWanted(bool secret);
    void deletionWanted();
    /// Why something wasn't done, as text for the user.
    void noticed(const QString& text);

private:
    Locksmith* m_locksmith;
    bool m_scripted;
    QPointer<AppModel> m_main;
    bool m_secret_open = false;
    bool m_secret_shown = false;
    bool m_knows_fingerprint = false;
};

} // namespace velmo
