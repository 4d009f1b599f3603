#pragma once
#include "app/files/file_texts.h"
#include "messenger/messages.h"

#include <QImage>
#include <QObject>
#include <QString>

#include <memory>
#include <optional>

namespace velmo {

/// The file of a message: `item.file` in QML. Its progress is provided by TransferProgress.
struct ChatFile {
    Q_GADGET
    Q_PROPERTY(QString id READ id)
    /// Safe to display: see shown_file_name().
    Q_PROPERTY(QString name READ name)
    Q_PROPERTY(QString mime READ mime)
    /// The words from core/kinds.h, such as "image" and "remote".
    Q_PROPERTY(QString kind READ kind)
    Q_PROPERTY(QString state READ state)
    Q_PROPERTY(QString icon READ icon)
    /// The content is on this PC.
    Q_PROPERTY(bool here READ is_here)
    /// It is being sent or received.
    Q_PROPERTY(bool underway READ is_underway)
    Q_PROPERTY(bool failed READ has_failed)
    /// The content isn't here, but others may have it.
    Q_PROPERTY(bool fetchable READ can_be_fetched)
    /// Whether to show who has it: the user sent it, and it takes a while.
    Q_PROPERTY(bool tellsHolders READ tells_holders)
    /// In bytes.
    Q_PROPERTY(double size READ size)
    /// The small picture in the message; null if there is none.
    Q_PROPERTY(QImage smallPicture READ small_picture)
    /// The height of its picture divided by the width.
    Q_PROPERTY(double pictureShape READ picture_shape)
    /// For a sticker; either may be empty.
    Q_PROPERTY(QString stickerSet READ sticker_set)
    Q_PROPERTY(QString stickerTitle READ sticker_title)
    Q_PROPERTY(QString stickerEmoji READ sticker_emoji)
    /// For a voice note, in seconds; 0 if unknown.
    Q_PROPERTY(double duration READ duration)

public:
    std::shared_ptr<const MessageEntry> message; ///< a message with a file

    const FileView& view() const { return *message->file; }
    QString id() const { return QString::fromStdString(view().id); }
    QString name() const { return shown_file_name(QString::fromStdString(view().name)); }
    QString mime() const { return QString::fromStdString(view().mime); }
    QString kind() const { return QString::fromUtf8(word_of(view().kind)); }
    QString state() const { return QString::fromUtf8(word_of(view().state)); }
    double size() const { return static_cast<double>(view().size); }
    double duration() const { return view().duration.value_or(0); }
    QString sticker_set() const { return QString::fromStdString(sticker().set); }
    QString sticker_title() const { return QString::fromStdString(sticker().title); }
    QString sticker_emoji() const { return QString::fromStdString(sticker().emoji.value_or("")); }
    QString icon() const { return icon_of_file(name(), mime()); }

    QImage small_picture() const;
    /// The size of the small picture.
    std::optional<QSize> picture_size() const;
    double picture_shape() const;

    enum class Place : std::uint8_t { Here, Underway, WithOthers, Nowhere };
    Place place() const;
    bool is_here() const { return place() == Place::Here; }
    bool is_underway() const { return place() == Place::Underway; }
    bool can_be_fetched() const { return place() == Place::WithOthers; }
    bool has_failed() const { return view().state == FileState::Failed; }
    bool tells_holders() const;
    /// Why it couldn't be saved here, as a code; empty if it failed for another reason.
    QString save_failure() const { return QString::fromStdString(view().error.value_or("")); }

private:
    StickerView sticker() const { return view().sticker.value_or(StickerView()); }
};

} // namespace velmo
