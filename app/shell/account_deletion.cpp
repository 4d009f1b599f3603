/*
 * Deletes accounts on the server in a chain: `begin` checks that all can go, and `go_on` deletes
 * the first one left and runs again after each success. Whether an account is gone is asked anew
 * each time, so another attempt skips those already deleted.
 */
#include "app/shell/account_deletion.h"

#include "app/model/window_thread.h"
#include "core/log.h"
#include "messenger/own_account.h"

#include <algorithm>

namespace velmo {
namespace {

bool is_gone(const QPointer<AppModel>& account) { return account && views::is_deleted(account->messenger()); }

} // namespace

void AccountDeletion::begin(const std::vector<AppModel*>& accounts) {
    if (m_running)
        return;
    m_accounts.assign(accounts.begin(), accounts.end());
    // Checked for all accounts before the first deletion, so that being offline doesn't leave the
    // job half done. The pointers mustn't be null here.
    const auto can_go = [](const auto& account) {
        return is_gone(account) || account->link() == AppModel::Connected;
    };
    m_running = std::ranges::all_of(m_accounts, can_go);
    m_running ? go_on() : fail();
}

void AccountDeletion::go_on() {
    // A pointer that has become null doesn't count as gone, so it is found here and ends in `fail`
    // instead of `done`.
    const auto next = std::ranges::find_if_not(m_accounts, is_gone);
    if (next == m_accounts.end()) {
        m_running = false;
        Q_EMIT done();
        return;
    }
    if (!*next) // velmo was locked meanwhile
        return fail();
    when_done(operations::delete_account((*next)->messenger()), this, [this](const Result<>& deleted) {
        if (deleted)
            return go_on();
        log::warn("velmo::shell", "delete account: {}", deleted.error().message());
        fail();
    });
}

void AccountDeletion::fail() {
    m_running = false;
    // One deleted account is enough for the second message. Its place in the list names it: first
    // is "public", otherwise "secret".
    const auto gone = std::ranges::find_if(m_accounts, is_gone);
    if (gone == m_accounts.end())
        Q_EMIT failed("Couldn't reach the server: nothing was deleted. Try again when you're online.");
    else
        Q_EMIT failed(
            QString("Your %1 account is deleted on the server, but the other one isn't yet. Try again when "
                    "you're online.")
                .arg(gone == m_accounts.begin() ? "public" : "secret"));
}

} // namespace velmo
