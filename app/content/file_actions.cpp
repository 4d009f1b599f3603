#include "app/content/file_actions.h"

#include "app/model/window_thread.h"
#include "core/file_names.h"
#include "core/log.h"
#include "messenger/files.h"
#include "platform/desktop/opening.h"
#include "platform/desktop/pictures.h"

#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>
#include <QMimeData>

namespace velmo {

namespace fs = std::filesystem;

namespace {

QString text_of_path(const fs::path& path) { return QString::fromStdString(path.native()); }

/// Holds the original file, and the decoded picture for programs that don't know its format.
std::unique_ptr<QMimeData> mime_data_of(const QImage& picture, const Bytes& content) {
    auto data = std::make_unique<QMimeData>();
    data->setImageData(picture);
    if (const auto format = pictures::format_of(content))
        data->setData(pictures::media_type(*format),
                      QByteArray(reinterpret_cast<const char*>(content.data()), std::ssize(content)));
    return data;
}

} // namespace

void FileActions::fetch(const ChatFile& file) { operations::fetch_file(m_app->messenger(), file.view().id); }

void FileActions::open(const std::string& file) {
    when_on_disk(file, [this](const fs::path& path) {
        const QString name = text_of_path(path.filename());
        if (!is_program(name))
            return open_path(path);
        m_program = path;
        Q_EMIT programFound(shown_file_name(name));
    });
}

void FileActions::open_path(const fs::path& path) {
    if (!open_file(path))
        Q_EMIT notOpened();
}

void FileActions::show_in_folder(const std::string& file) {
    when_on_disk(file, [](const fs::path& path) { velmo::show_in_folder(path); });
}

/// Passes on the path where the file was saved, or else that of a new copy. The check runs off the window
/// thread, since a network drive may be slow.
void FileActions::when_on_disk(const std::string& id, Then then) {
    const auto details = views::file(m_app->messenger(), id);
    if (!details)
        return Q_EMIT notOpened();
    const auto saved = details->saved_as.value_or(m_app->is_secret() ? m_places[id] : Path());
    const auto is_there = [saved] {
        std::error_code unreadable;
        return !saved.empty() && fs::exists(saved, unreadable);
    };
    in_background(this, is_there,
                  [this, id, name = details->file.name, saved, then = std::move(then)](bool there) {
                      if (there)
                          return then(saved);
                      if (m_app->is_secret())
                          return ask_for_place(id, name, then);
                      when_done(operations::export_file(m_app->messenger(), id), this,
                                [this, then](const Result<Path>& path) {
                                    if (path)
                                        then(*path);
                                    else
                                        Q_EMIT notOpened();
                                });
                  });
}

void FileActions::saveAs(const ChatFile& file) { ask_for_place(file.view().id, file.view().name, {}); }

void FileActions::ask_for_place(const std::string& id, const std::string& name, Then then) {
    m_kept = id;
    m_then = std::move(then);
    const auto folder = views::downloads_folder(m_app->messenger());
    const auto suggestion = folder / numbered_name(sanitize_file_name(shown_file_name(name)));
    const auto make_folder = [folder] {
        std::error_code error;
        fs::create_directories(folder, error);
        return error;
    };
    in_background(this, make_folder, [this, id, suggestion](std::error_code error) {
        // If the folder is missing, the dialog opens in another one.
        if (error)
            log::warn("velmo::files", "can't make the folder for downloads: {}", error.message());
        if (m_kept == id)
            Q_EMIT placeWanted(QUrl::fromLocalFile(text_of_path(suggestion)));
    });
}

void FileActions::saveTo(const QUrl& place) {
    const Path path = place.toLocalFile().toStdString();
    when_done(operations::save_file_as(m_app->messenger(), m_kept, path), this,
              [this, id = m_kept, path, then = std::exchange(m_then, {})](const Result<>& result) {
                  if (result)
                      m_places[id] = path;
                  if (result && then)
                      then(path);
                  else
                      Q_EMIT saved(result.has_value());
              });
}

QString FileActions::nameOf(const QUrl& place) const {
    const QFileInfo file(place.toLocalFile());
    return file.exists() ? shown_file_name(file.fileName()) : QString();
}

void FileActions::copyPicture(const ChatFile& file) {
    when_done(views::file_content(m_app->messenger(), file.view().id), this, [this](Result<Bytes> content) {
        if (!content)
            return;
        const auto file = std::make_shared<const Bytes>(std::move(*content));
        constexpr QSize most(4096, 4096);
        in_background(
            this, [file, most] { return pictures::read(*file, most); },
            [this, file](const QImage& picture) {
                if (picture.isNull())
                    return;
                QGuiApplication::clipboard()->setMimeData(mime_data_of(picture, *file).release());
                Q_EMIT copied();
            });
    });
}

} // namespace velmo
