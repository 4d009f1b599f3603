#pragma once
#include "app/model/window_thread.h"
#include "store/vault.h"

#include <memory>
#include <type_traits>

namespace velmo {

/// Does everything that opens and closes accounts, one job after the other, on a thread of its own: the vault
/// takes one call at a time, and an account's files may only be touched when nobody has them open any more. A
/// job may take as long as the user needs to unlock their keyring.
class Locksmith {
public:
    using Job = std::move_only_function<void(Vault&)>;

    Locksmith(std::filesystem::path folder, std::shared_ptr<KeyWrapper> keys);
    /// Waits some seconds for accounts that are to be closed. Nobody waits for a keyring that asks its user.
    ~Locksmith();

    void run(Job job);
    /// For jobs that should be done before the program ends.
    void run_to_the_end(Job job);
    /// Hands what a job gives to a part of the window: on the window's thread, and only while that part
    /// lives.
    ///
    ///     locksmith.run(this, [](Vault& vault) { return vault.fails(); }, [this](unsigned fails) { ... });
    template <class Work, class Then> void run(QObject* receiver, Work work, Then then) {
        run([receiver = QPointer(receiver), work = std::move(work),
             then = std::move(then)](Vault& vault) mutable {
            on_window_thread(
                [receiver = std::move(receiver), then = std::move(then), result = work(vault)]() mutable {
                    if (receiver)
                        then(std::move(result));
                });
        });
    }

    /// What of the vault may be asked on the window's thread: see store/vault.h.
    const Vault& vault() const;

private:
    struct Bench;
    std::shared_ptr<Bench> m_bench; ///< shared with the thread
};

} // namespace velmo
