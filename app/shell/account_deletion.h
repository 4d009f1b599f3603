#pragma once
#include "app/model/app_model.h"

#include <QPointer>

#include <vector>

namespace velmo {

/// Deletes the open accounts on the server, one after the other. Their data may be removed from this PC only
/// when all are deleted there; otherwise nobody could delete the remaining ones any more.
class AccountDeletion : public QObject {
    Q_OBJECT

public:
    /// Does nothing while a deletion is running.
    void begin(const std::vector<AppModel*>& accounts);

Q_SIGNALS:
    void done();
    /// `reason` explains to the user why the deletion failed.
    void failed(const QString& reason);

private:
    void go_on();
    void fail();

    std::vector<QPointer<AppModel>> m_accounts; ///< the main one first
    bool m_running = false;
};

} // namespace velmo
