#pragma once
#include "app/model/app_model.h"

#include <QPointer>

#include <vector>

namespace velmo {

/// Deletes the open accounts on the server, one after the other. Only when none is left there may their data
/// go from this PC: otherwise nobody could delete the others any more.
class AccountDeletion : public QObject {
    Q_OBJECT

public:
    /// Nothing happens while it runs.
    void begin(const std::vector<AppModel*>& accounts);

Q_SIGNALS:
    void done();
    /// Why it isn't, in words for the user.
    void failed(const QString& reason);

private:
    void go_on();
    void fail();

    std::vector<QPointer<AppModel>> m_accounts; ///< the main one first
    bool m_running = false;
};

} // namespace velmo
