#pragma once
#include "app/model/window_thread.h"
#include "store/vault.h"

#include <memory>
#include <type_traits>

namespace velmo {

/// Opens and closes accounts, one job after the other on its own thread: the vault handles one call at a
/// time, and an account's files can only be touched once nobody has them open. A job may take as long as the
/// user needs to unlock their keyring.
class Locksmith {
public:
    using Job = std::move_only_function<void(Vault&)>;

    Locksmith(std::filesystem::path folder, std::shared_ptr<KeyWrapper> keys);
    /// Waits several seconds for accounts that are being opened or closed, but not for a keyring that is
    /// asking the user.
    ~Locksmith();

    void run(Job job);
    /// For jobs that should finish before the program ends.
    void run_to_the_end(Job job);
    /// Passes the result of a job to a part of the window: on the window's thread, and only if that part
    /// still exists.
    ///
    ///     locksmith.run(this, [](Vault& vault) { return vault.fails(); }, [this](unsigned fails) { ... });
    template <class Work, class Then> void run(QObject* receiver, Work work, Then then) {
        run(Job(job_for(receiver, std::move(work), std::move(then))));
    }

    /// The functions of the vault that are fast enough for the window's thread: see store/vault.h.
    const Vault& vault() const;

private:
    struct Bench;
    std::shared_ptr<Bench> m_bench; ///< shared with the thread
};

} // namespace velmo
