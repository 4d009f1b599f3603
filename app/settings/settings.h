#pragma once
#include "app/settings/prefs.h"

#include <QFuture>
#include <QThreadPool>

#include <atomic>
#include <functional>

namespace velmo {

/// The settings of this PC while the program runs. It belongs to the window's thread; the file is written on
/// another one.
class Settings {
public:
    explicit Settings(std::filesystem::path folder);
    /// Waits until the last change is on disk.
    ~Settings() = default;

    const Prefs& prefs() const { return m_prefs; }

    /// Changes the settings at once and keeps them. Wait for the result where somebody must know that they
    /// are kept; failures are logged in any case:
    ///
    ///     settings.change([&](Prefs& prefs) { prefs.server_host = typed; })
    ///         .then(this, [this](const FileResult<void>& kept) { ... });
    QFuture<FileResult<void>> change(const std::function<void(Prefs&)>& edit);

private:
    std::filesystem::path m_folder;
    Prefs m_prefs;
    std::atomic<bool> m_kept = true; ///< what stands here is also in the file, or on its way
    QThreadPool m_writer;            ///< of one thread, so that the last change wins
};

} // namespace velmo
