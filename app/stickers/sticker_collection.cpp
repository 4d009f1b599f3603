/*
 * Carries out changes to the user's stickers and GIFs as messenger operations and emits changed()
 * so that views read again. Short edits go through after(), which ignores the result. Longer jobs
 * report through a Tell callback and finish with one report that has is_over set. Imports and GIFs
 * run strictly one at a time, each step starting the next from its completion callback, while a
 * new set is first looked up in the background and then stored.
 */
#include "app/stickers/sticker_collection.h"

#include "app/locale/texts.h"

namespace velmo {

namespace fs = std::filesystem;

namespace {

// Drops URLs that aren't local files, so the result can be shorter than the choice, or empty.
std::vector<fs::path> paths_of(const QList<QUrl>& chosen) {
    std::vector<fs::path> paths;
    for (const QUrl& file : chosen)
        if (file.isLocalFile())
            paths.emplace_back(file.toLocalFile().toStdString());
    return paths;
}

/// Names the set after the folder if the user chose a single one.
QString title_for(const std::vector<fs::path>& chosen) {
    // With an error code, a path that can't be examined doesn't throw; it just doesn't count as a
    // folder. A symbolic link isn't followed, so a link to a folder gets the default title too.
    std::error_code error;
    const bool is_folder =
        chosen.size() == 1 && fs::symlink_status(chosen.front(), error).type() == fs::file_type::directory;
    // A path that ends in a slash has an empty filename: "/home/cats" gives "cats", but
    // "/home/cats/" falls back to "My Stickers".
    const auto name = is_folder ? QString::fromStdString(chosen.front().filename()) : QString();
    return name.isEmpty() ? "My Stickers" : name;
}

QString quoted(const std::string& title) {
    return "“" + in_its_own_direction(QString::fromStdString(title)) + "”";
}

// With 2 skipped and 1 failed, a set called Cats reads: Added “Cats” · 2 animated or video left
// out · 1 didn't come.
QString told(const operations::ImportedSet& imported) {
    return "Added " + quoted(imported.set.title) + missing_from(imported) + ".";
}

} // namespace

// Each part brings its own leading separator, so the result can follow a title directly, and a
// count of zero adds nothing.
QString missing_from(const operations::ImportedSet& imported) {
    QString missing;
    if (imported.skipped > 0)
        missing += QString(" · %1 animated or video left out").arg(imported.skipped);
    if (imported.failed > 0)
        missing += QString(" · %1 didn't come").arg(imported.failed);
    return missing;
}

// The name appears only in the NotFound text. The detailed reason is read only for errors of the
// Telegram kind.
QString import_failure(const MessengerError& error, const QString& name) {
    if (error.kind() == MessengerError::Telegram) {
        switch (error.telegram()) {
        case TelegramError::NotFound:
            return "Telegram has no sticker set called “" + name + "”.";
        case TelegramError::Unavailable:
            return "Telegram can't be reached through the server right now.";
        case TelegramError::TooMany:
            return "That's many sets for one hour. Try again in a while.";
        // Leaves the switch for the general text below, which errors of other kinds get as well.
        case TelegramError::Failed:
            break;
        }
    }
    return "That didn't work. Try again in a while.";
}

StickerCollection::StickerCollection(Messenger& messenger)
    : m_messenger(&messenger), m_pictures(std::make_unique<StickerPictures>(messenger)) {}

StickerCollection::~StickerCollection() = default;

void StickerCollection::after(Operation<> operation) {
    when_done(std::move(operation), this, [this](const Result<>&) { Q_EMIT changed(); });
}

void StickerCollection::addSet(const QString& set) {
    after(operations::add_sticker_set(*m_messenger, set.toStdString()));
}

void StickerCollection::renameSet(const QString& set, const QString& title) {
    after(operations::rename_sticker_set(*m_messenger, set.toStdString(), title.toStdString()));
}

void StickerCollection::moveSet(const QString& set, int places) {
    after(operations::move_sticker_set(*m_messenger, set.toStdString(), places));
}

void StickerCollection::removeSet(const QString& set) {
    after(operations::remove_sticker_set(*m_messenger, set.toStdString()));
}

void StickerCollection::removeSticker(const QString& set, const QString& sha) {
    after(operations::remove_sticker(*m_messenger, set.toStdString(), sha.toStdString()));
}

void StickerCollection::removeGif(const QString& sha) {
    after(operations::remove_gif(*m_messenger, sha.toStdString()));
}

void StickerCollection::removeAllGifs() { after(operations::remove_all_gifs(*m_messenger)); }

// Emits changed() before calling `then`, and after a failure too. In a series of imports, views
// therefore hear of each set before the next one is started.
void StickerCollection::import_set(const std::string& name, std::function<void(const Imported&)> then) {
    when_done(operations::import_sticker_set(*m_messenger, name), this,
              [this, then = std::move(then)](const Imported& imported) {
                  Q_EMIT changed();
                  then(imported);
              });
}

// The state of one series of imports. The callbacks share it through a shared_ptr, which keeps it
// alive between steps. `next` is the index of the name to fetch next, and `outcomes` gets one
// sentence per finished set.
struct StickerCollection::Import {
    std::vector<std::string> names;
    Tell tell;
    std::size_t next = 0;
    QStringList outcomes{};
    bool has_failed = false;
};

void StickerCollection::import_sets(std::vector<std::string> names, Tell tell) {
    import_next(std::make_shared<Import>(Import{.names = std::move(names), .tell = std::move(tell)}));
}

// One step of the series: takes a name, imports it and calls itself again from the callback. An
// empty list goes straight to the final report, with an empty text.
void StickerCollection::import_next(const std::shared_ptr<Import>& import) {
    if (import->next == import->names.size())
        return import->tell(
            {.text = import->outcomes.join(' '), .is_error = import->has_failed, .is_over = true});
    // The index moves on before the import starts, so the callback's call finds the following
    // name.
    const auto& name = import->names[import->next++];
    const QString shown = QString::fromStdString(name);
    import->tell({.text = "Getting “" + shown + "” from Telegram…"});
    // A set that fails doesn't stop the series. If the second of three fails, the final text still
    // has three sentences, and is_error is true because has_failed is never reset.
    import_set(name, [this, import, shown](const Imported& imported) {
        import->outcomes += imported ? told(*imported) : import_failure(imported.error(), shown);
        import->has_failed |= !imported;
        import_next(import);
    });
}

/// Looks for the pictures on another thread, since a folder may be on a slow drive.
void StickerCollection::make_set(const QList<QUrl>& chosen, Tell tell) {
    // The URLs are turned into paths here, before the work moves to the other thread. The lambda
    // owns its copy and touches no member of the collection.
    const auto look = [paths = paths_of(chosen)] {
        return std::pair(title_for(paths), views::files_for_stickers(paths));
    };
    // The title and the files arrive as a pair, and only then does store_set() start the messenger
    // operation.
    in_background(this, look, [this, tell = std::move(tell)](const auto& found) {
        store_set(found.first, found.second, tell);
    });
}

void StickerCollection::store_set(const QString& title, std::vector<fs::path> files, const Tell& tell) {
    // Must come before the next statement, which moves `files` away. This number counts the files
    // found; the final report uses the count of the stored set.
    tell({.text = QString("Adding %1 stickers…").arg(files.size())});
    when_done(operations::make_sticker_set(*m_messenger, title.toStdString(), std::move(files)), this,
              [this, tell](const Result<StickerSet>& set) {
                  if (set)
                      tell(
                          {.text = QString("Added %1 (%2 stickers).").arg(quoted(set->title)).arg(set->count),
                           .is_over = true});
                  else if (set.error() == MessengerError::Empty)
                      tell({.text = "None of those are pictures a sticker can be (PNG, WebP, JPEG or GIF).",
                            .is_error = true,
                            .is_over = true});
                  else
                      tell({.text = "Couldn't add them: " + QString::fromStdString(set.error().message()),
                            .is_error = true,
                            .is_over = true});
                  // Comes after the final report, whichever of the three it was, so views also
                  // read again after a failure.
                  Q_EMIT changed();
              });
}

void StickerCollection::add_gifs(const QList<QUrl>& chosen, const Tell& tell) {
    // The list is shared so that each step's callback holds a pointer instead of copying all the
    // paths.
    add_next(std::make_shared<std::vector<fs::path>>(paths_of(chosen)), 0, tell);
}

/// Skips files that aren't pictures.
void StickerCollection::add_next(const std::shared_ptr<std::vector<fs::path>>& files, std::size_t place,
                                 const Tell& tell) {
    // Reached at once if no local files were chosen. The final report has no text, which clears
    // the line about the last GIF. Unlike imports, the whole batch emits changed() just once.
    if (place == files->size()) {
        tell({.is_over = true});
        return Q_EMIT changed();
    }
    // `place` counts from 0, so the first of three files reads “Adding GIF 1 of 3…”.
    tell({.text = QString("Adding GIF %1 of %2…").arg(place + 1).arg(files->size())});
    // The result isn't looked at: whatever became of this file, the next one follows.
    when_done(operations::add_gif(*m_messenger, files->at(place)), this,
              [this, files, place, tell](const Result<bool>&) { add_next(files, place + 1, tell); });
}

} // namespace velmo
