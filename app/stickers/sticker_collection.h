#pragma once
#include "app/model/window_thread.h"
#include "app/stickers/sticker_pictures.h"
#include "messenger/stickers.h"

#include <QUrl>

#include <functional>
#include <memory>

namespace velmo {

/// What the user does with their stickers and GIFs. It lives as long as the home: what takes long goes on
/// when the view that began it closes.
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
    /// By so many places, up for less than 0.
    Q_INVOKABLE void moveSet(const QString& set, int places);
    Q_INVOKABLE void removeSet(const QString& set);
    Q_INVOKABLE void removeSticker(const QString& set, const QString& sha);
    Q_INVOKABLE void removeGif(const QString& sha);
    Q_INVOKABLE void removeAllGifs();

    /// What long work tells the view that waits for it.
    struct Progress {
        QString text{}; ///< in one line; empty when there is nothing to say
        bool is_error = false;
        bool is_over = false;
    };
    using Tell = std::function<void(const Progress&)>;
    /// Gets Telegram's set of that name.
    using Imported = Result<operations::ImportedSet>;
    void import_set(const std::string& name, std::function<void(const Imported&)> then);
    /// The same with several, one after the other.
    void import_sets(std::vector<std::string> names, Tell tell);
    /// Makes a set of pictures, and of those in folders.
    void make_set(const QList<QUrl>& chosen, Tell tell);
    void add_gifs(const QList<QUrl>& chosen, Tell tell);

Q_SIGNALS:
    /// Other sets or GIFs are there than before: views read them anew.
    void changed();

private:
    struct Import;
    void import_next(const std::shared_ptr<Import>& import);
    void add_next(const std::shared_ptr<std::vector<std::filesystem::path>>& files, std::size_t place,
                  const Tell& tell);
    void store_set(const QString& title, std::vector<std::filesystem::path> files, const Tell& tell);
    /// Says so when the operation has ended, however it went.
    void after(Operation<> operation);

    Messenger* m_messenger;
    std::unique_ptr<StickerPictures> m_pictures;
};

/// How many stickers of a set aren't there, and why: behind its name, and empty for a whole one.
QString missing_from(const operations::ImportedSet& imported);
/// Why a set of that name didn't come.
QString import_failure(const MessengerError& error, const QString& name);

} // namespace velmo
