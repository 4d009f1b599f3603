/*
 * Keeps the preferences in memory, applies edits at once and queues a copy for a single writer
 * thread, which reports the result through a future.
 */
#include "app/settings/settings.h"

#include "core/log.h"

#include <QPromise>

namespace velmo {

Settings::Settings(std::filesystem::path folder)
    : m_folder(std::move(folder)), m_prefs(prefs::load(m_folder)) {
    m_writer.setMaxThreadCount(1);
}

QFuture<FileResult<void>> Settings::change(const std::function<void(Prefs&)>& edit) {
    const auto before = m_prefs;
    edit(m_prefs);
    // After a failed save `m_kept` is false, so even an edit that changes nothing writes the file
    // again.
    if (m_prefs == before && m_kept)
        return QtFuture::makeReadyFuture(FileResult<void>());

    m_kept = true;
    const auto promise = std::make_shared<QPromise<FileResult<void>>>();
    promise->start();
    // The job owns a copy, so later edits can't alter what it is writing.
    m_writer.start([this, promise, changed = m_prefs] {
        auto result = prefs::save(changed, m_folder);
        if (!result) {
            m_kept = false;
            log::warn("velmo::settings", "{}", result.error().text());
        }
        promise->addResult(std::move(result));
        promise->finish();
    });
    return promise->future();
}

} // namespace velmo
