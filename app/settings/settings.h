#pragma once
#include "app/settings/prefs.h"

#include <QFuture>
#include <QThreadPool>

#include <atomic>
#include <functional>

namespace velmo {

/// The settings of this PC while the program runs. Use it on the window's thread; the file is written on
/// another one.
class Settings {
public:
    explicit Settings(std::filesystem::path folder);
    /// Waits until the last change is on disk.
    ~Settings() = default;

    const Prefs& prefs() const { return m_prefs; }

    /// Changes the settings at once and saves them in the background. Failures are logged; wait for the
    /// result only where somebody must know that the change is saved:
    ///
    ///     settings.change([&](Prefs& prefs) { prefs.server_host = typed; })
    ///         .then(this, [this](const FileResult<void>& kept) { ... });
    QFuture<FileResult<void>> change(const std::function<void(Prefs&)>& edit);

private:
    std::filesystem::path m_folder;
    Prefs m_prefs;
    std::atomic<bool> m_kept = true; ///< `m_prefs` is saved or being saved
    QThreadPool m_writer;            ///< a single thread, so that the last change wins
};

} // namespace velmo
