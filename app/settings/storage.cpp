/*
 * Shows and changes how the account saves received files. The fields are copies of what the
 * messenger holds: each change goes to the messenger first, and `read` then fetches the copies
 * again and tells the view.
 */
#include "app/settings/storage.h"

#include "app/model/window_thread.h"
#include "messenger/files.h"
#include "platform/user_folders.h"

namespace velmo {

namespace fs = std::filesystem;

void Storage::read() {
    m_saves_files = views::saves_files(m_app->messenger());
    m_folder = views::downloads_folder(m_app->messenger());
    Q_EMIT changed();
}

/// Compares normalised paths, so that a trailing separator makes no difference.
bool Storage::is_usual_folder() const {
    // Appending an empty name adds a separator only where one is missing, so "/a/b" and "/a/b/"
    // both become "/a/b/".
    return (m_folder / "").lexically_normal() == (user_downloads_folder() / "").lexically_normal();
}

void Storage::saveFiles(bool on) {
    when_done(operations::set_saves_files(m_app->messenger(), on), this, [this](const Result<>& set) {
        // Reads again after a failure too, so that the view returns to the value that the account
        // really holds.
        read();
        if (!set)
            Q_EMIT failed();
    });
}

void Storage::chooseFolder(const QUrl& folder) { choose(fs::path(folder.toLocalFile().toStdString())); }

void Storage::choose(std::optional<fs::path> folder) {
    when_done(operations::set_downloads_folder(m_app->messenger(), std::move(folder)), this,
              [this](const Result<>& set) {
                  m_app->watch_downloads();
                  read();
                  if (!set)
                      Q_EMIT failed();
              });
}

} // namespace velmo
