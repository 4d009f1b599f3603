/*
 * Looks for a newer version in two ways: silently on a timer, and on request with a status line
 * for the user. Both fetch through `find` on a separate thread and pass what they get to `set`,
 * the only place that changes `m_found`. The view learns of it through `changed`.
 */
#include "app/settings/updates.h"

#include "app/model/report.h"
#include "app/model/window_thread.h"
#include "core/log.h"
#include "platform/desktop/opening.h"

#include <QUrl>
#include <fmt/format.h>

#include <thread>

namespace velmo {

Updates::Updates(Settings& settings, std::optional<std::string> address, bool scripted)
    : m_settings(&settings), m_address(std::move(address)), m_scripted(scripted) {
    // Fires once per start; `look` starts it again at each regular check.
    m_next.setSingleShot(true);
    m_next.setTimerType(Qt::VeryCoarseTimer);
    m_next.setInterval(std::chrono::hours(12));
    connect(&m_next, &QTimer::timeout, this, &Updates::look);
}

/// Uses a detached thread: the site may be slow, and velmo must be able to quit meanwhile.
void Updates::find(std::function<void(const Finding&)> then) {
    // Callers must make sure that there is an address, since it is dereferenced here without a
    // test.
    std::thread(job_for(
                    this, [address = *m_address] { return NewVersion::find(address); }, std::move(then)))
        .detach();
}

void Updates::look_regularly() {
    // A running timer means that regular checks have begun, so calling this twice doesn't start a
    // second one.
    if (m_address && !m_next.isActive())
        look();
}

void Updates::look() {
    // Started before the search, so the next check comes even if this one fails.
    m_next.start();
    find([this](const Finding& finding) {
        // A failed regular check clears an earlier finding, whereas a failure in `check` leaves it
        // in place.
        log::info("velmo::update", "update check: {}", finding ? finding->version : "nothing");
        set(finding ? std::optional(*finding) : std::nullopt);
    });
}

void Updates::set(std::optional<NewVersion> found) {
    // The document may name the version that is running, or an older one; both count as no update.
    if (found && !is_newer(found->version, VELMO_VERSION_NUMBER))
        found.reset();
    if (found == m_found)
        return;
    m_found = std::move(found);
    Q_EMIT changed();
}

void Updates::check() {
    if (m_checking)
        return;
    const auto fail = [this](const std::string& why) {
        finish_check(fmt::format("Some(Failed(\"{}\"))", why),
                     QString::fromStdString(fmt::format("Couldn't check: {}.", why)));
    };
    if (!m_address)
        return fail("this copy of velmo doesn't look for updates");
    m_checking = true;
    m_status = "Checking…";
    Q_EMIT changed();
    find([this, fail](const Finding& finding) {
        m_checking = false;
        if (!finding)
            return fail(finding.error());
        set(*finding);
        // Relies on `set` having dropped a version that isn't newer. The status stays empty for a
        // find, which `version` already shows.
        m_found ? finish_check("Some(Found)", {}) : finish_check("Some(UpToDate)", "velmo is up to date.");
    });
}

void Updates::finish_check(const std::string& word, const QString& status) {
    m_status = status;
    if (m_scripted)
        report({{"update-check", word}});
    Q_EMIT changed();
}

void Updates::forgetStatus() {
    if (m_checking || m_status.isEmpty())
        return;
    m_status.clear();
    Q_EMIT changed();
}

void Updates::download() {
    if (m_found)
        open_link(QUrl(QString::fromStdString(m_found->url)));
}

void Updates::dismiss() {
    if (!m_found)
        return;
    // Stores the version, not a plain flag, so the notice returns when a different one is found.
    m_settings->change([this](Prefs& prefs) { prefs.dismissed_update = m_found->version; });
    Q_EMIT changed();
}

} // namespace velmo
