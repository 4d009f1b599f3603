#pragma once
#include "app/model/window_thread.h"
#include "app/stickers/sticker_pictures.h"
#include "messenger/stickers.h"

#include <QUrl>

#include <functional>
#include <memory>

namespace velmo {

/// Carries out what the user does with their stickers and GIFs. It lives as long as the home, so long
/// operations continue when the view that started them closes.
class StickerCollection : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the home has it")
    Q_PROPERTY(StickerPictures* pictures READ pictures CONSTANT)

public:
    explicit StickerCollection(Messenger& messenger);
    ~StickerCollection() override;

    Messenger& messenger() const { return *m_messenger; }
    StickerPictures* pictures() const { return m_pictures.get(); }

    Q_INVOKABLE void addSet(const QString& set);
    Q_INVOKABLE void renameSet(const QString& set, const QString& title);
    /// Moves the set by `places` in the list; negative values move it up.
    Q_INVOKABLE void moveSet(const QString& set, int places);
    Q_INVOKABLE void removeSet(const QString& set);
    Q_INVOKABLE void removeSticker(const QString& set, const QString& sha);
    Q_INVOKABLE void removeGif(const QString& sha);
    Q_INVOKABLE void removeAllGifs();

    /// What a long operation reports to the view that waits for it.
    struct Progress {
        QString text{}; ///< a single line; empty if there is nothing to say
        bool is_error = false;
        bool is_over = false;
    };
    using Tell = std::function<void(const Progress&)>;
    /// Imports the set called `name`.
    using Imported = Result<operations::ImportedSet>;
    void import_set(const std::string& name, std::function<void(const Imported&)> then);
    /// Imports several sets, one after the other.
    void import_sets(std::vector<std::string> names, Tell tell);
    /// Makes a set from pictures and from folders of pictures.
    void make_set(const QList<QUrl>& chosen, Tell tell);
    void add_gifs(const QList<QUrl>& chosen, const Tell& tell);

Q_SIGNALS:
    /// The user's sets or GIFs have changed, so views must read them again.
    void changed();

private:
    struct Import;
    void import_next(const std::shared_ptr<Import>& import);
    void add_next(const std::shared_ptr<std::vector<std::filesystem::path>>& files, std::size_t place,
                  const Tell& tell);
    void store_set(const QString& title, std::vector<std::filesystem::path> files, const Tell& tell);
    /// Emits `changed()` when the operation has ended, even if it failed.
    void after(Operation<> operation);

    Messenger* m_messenger;
    std::unique_ptr<StickerPictures> m_pictures;
};

/// How many stickers of a set are missing and why, to append to its name. Empty if the set is complete.
QString missing_from(const operations::ImportedSet& imported);
/// Explains why the set called `name` couldn't be imported.
QString import_failure(const MessengerError& error, const QString& name);

} // namespace velmo
