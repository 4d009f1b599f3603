#include "app/chat/attachments.h"

#include "app/chat/chat_view.h"
#include "app/chat/composer.h"
#include "app/files/folder_packer.h"
#include "app/files/send_box.h"
#include "app/model/window_thread.h"
#include "messenger/files.h"
#include "messenger/limits.h"

#include <QBuffer>
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>

#include <algorithm>
#include <array>

namespace velmo {

namespace fs = std::filesystem;

namespace {

/// Clipboard types of pictures, with the file extension for each.
constexpr std::array<std::pair<const char*, const char*>, 7> picture_formats = {{{"image/png", "png"},
                                                                                 {"image/jpeg", "jpg"},
                                                                                 {"image/webp", "webp"},
                                                                                 {"image/gif", "gif"},
                                                                                 {"image/tiff", "tiff"},
                                                                                 {"image/bmp", "bmp"},
                                                                                 {"image/x-icon", "png"}}};

Bytes bytes_of_array(const QByteArray& array) { return {array.begin(), array.end()}; }

Bytes as_png(const QImage& picture) {
    QBuffer out;
    out.open(QIODevice::WriteOnly);
    picture.save(&out, "png");
    return bytes_of_array(out.data());
}

bool is_longer_than_a_message(const QString& text) {
    return text.toUtf8().size() > static_cast<qsizetype>(longest_message);
}

OutgoingFile outgoing(const PendingFile& file) {
    if (const auto* path = std::get_if<fs::path>(&file.content))
        return {.content = *path};
    return {.content = *std::get<std::shared_ptr<const Bytes>>(file.content),
            .name = file.name.toStdString()};
}

/// Whether a text only repeats the names of the copied files, as file managers add it.
bool names_only(const QString& text, const QList<QUrl>& files) {
    const auto lines = text.split('\n', Qt::SkipEmptyParts);
    return std::ranges::all_of(lines, [&](const QString& line) {
        const QString name = line.trimmed();
        const QUrl named = name.startsWith("file:") ? QUrl(name) : QUrl::fromLocalFile(name);
        return std::ranges::any_of(
            files, [&](const QUrl& file) { return file.matches(named, QUrl::StripTrailingSlash); });
    });
}

/// Copies what the clipboard holds besides files, because its contents may change a moment later.
std::shared_ptr<QMimeData> beside_files(const QMimeData& copied) {
    auto rest = std::make_shared<QMimeData>();
    for (const auto& [type, extension] : picture_formats)
        if (copied.hasFormat(type))
            rest->setData(type, copied.data(type));
    if (copied.hasImage())
        rest->setImageData(copied.imageData());
    if (!names_only(copied.text(), copied.urls()))
        rest->setText(copied.text());
    return rest;
}

QString text_of(const MessengerError& error) { return QString::fromStdString(error.message()); }

} // namespace

Attachments::Attachments(ChatView& view) : m_view(&view) {}

Attachments::~Attachments() = default;

template <class Job, class Then> void Attachments::prepare(Job job, Then then) {
    in_background(this, std::move(job),
                  [this, chat = m_view->chat(), then = std::move(then)]<class Result>(Result result) {
                      if (m_view->chat() == chat)
                          then(std::move(result));
                  });
}

void Attachments::add(const QList<QUrl>& files) {
    Paths paths;
    for (const QUrl& file : files) {
        // Browsers also drop web addresses, which are skipped.
        if (file.isLocalFile())
            paths.emplace_back(file.toLocalFile().toStdString());
    }
    if (paths.empty())
        return m_view->show_error("Couldn't read that file.");
    add_paths(std::move(paths), true);
}

void Attachments::add_paths(Paths paths, bool with_folders) {
    prepare([paths = std::move(paths)] { return look_at(paths); },
            [this, with_folders](PickedPaths picked) {
                const bool lacks_some = picked.unreadable > 0 || (!with_folders && !picked.folders.empty());
                if (with_folders && !picked.folders.empty())
                    pack(std::move(picked.folders));
                if (!picked.files.empty())
                    add_to_box(std::move(picked.files), lacks_some);
                else if (lacks_some)
                    m_view->show_error("Couldn't read that file.");
            });
}

void Attachments::pack(Paths folders) {
    const auto count = folders.size();
    m_view->home()
        .packer()
        .pack(std::move(folders))
        .then(this, [this, count, chat = m_view->chat()](Paths archives) {
            if (chat != m_view->chat())
                return;
            if (archives.size() < count)
                m_view->show_error("Couldn't read that file.");
            if (!archives.empty())
                add_paths(std::move(archives), false);
        });
}

bool Attachments::canPaste() const {
    const QMimeData* copied = QGuiApplication::clipboard()->mimeData();
    return copied && (copied->hasUrls() || copied->hasImage() ||
                      std::ranges::any_of(picture_formats, [copied](const auto& format) {
                          return copied->hasFormat(format.first);
                      }));
}

bool Attachments::paste() {
    const QMimeData* copied = QGuiApplication::clipboard()->mimeData();
    return copied && paste(*copied);
}

bool Attachments::paste(const QMimeData& copied) {
    // Checks for files first, because copied files also come with a text.
    Paths paths;
    for (const QUrl& file : copied.urls()) {
        if (file.isLocalFile())
            paths.emplace_back(file.toLocalFile().toStdString());
    }
    if (paths.empty())
        return paste_without_paths(copied);
    paste_paths(std::move(paths), copied);
    return true;
}

/// If none of the paths is a file, pastes what else was copied.
void Attachments::paste_paths(Paths paths, const QMimeData& copied) {
    prepare([paths = std::move(paths)] { return look_at(paths); },
            [this, rest = beside_files(copied)](PickedPaths picked) {
                if (!picked.files.empty())
                    add_to_box(std::move(picked.files), picked.unreadable > 0 || !picked.folders.empty());
                else if (!paste_without_paths(*rest) && rest->hasText())
                    Q_EMIT textPasted(rest->text());
            });
}

bool Attachments::paste_without_paths(const QMimeData& copied) {
    const QString text = copied.text();
    if (is_longer_than_a_message(text)) {
        add_to_box({PendingFile::of_bytes("Pasted text.txt", bytes_of_array(text.toUtf8()))});
        return true;
    }
    // A picture copied from a web page comes with its address as text.
    const QString words = text.trimmed();
    return (words.isEmpty() || words.startsWith("http://") || words.startsWith("https://")) &&
           paste_picture(copied);
}

/// Uses the picture's original bytes if there are any: on the way through Qt, a picture from another program
/// would lose its colours or its animation.
bool Attachments::paste_picture(const QMimeData& copied) {
    for (const auto& [type, extension] : picture_formats) {
        if (const QByteArray picture = copied.data(type); !picture.isEmpty()) {
            add_to_box(
                {PendingFile::of_bytes(QString("Pasted Image.") + extension, bytes_of_array(picture))});
            return true;
        }
    }
    const auto picture = copied.hasImage() ? copied.imageData().value<QImage>() : QImage();
    if (picture.isNull())
        return false;
    prepare([picture] { return as_png(picture); },
            [this](Bytes png) { add_to_box({PendingFile::of_bytes("Pasted Image.png", std::move(png))}); });
    return true;
}

void Attachments::add_to_box(std::vector<PendingFile> files, bool some_are_missing) {
    if (m_view->home().visible_chat() != m_view->chat())
        return;
    if (!m_box) {
        m_box = std::make_unique<SendBox>(m_view->composer()->move_text());
        connect(m_box.get(), &SendBox::cancelled, this, &Attachments::close);
        connect(m_box.get(), &SendBox::sent, this,
                [this](const std::vector<PendingFile>& sent, const QString& caption) {
                    close_box();
                    send(sent, caption.trimmed());
                });
        Q_EMIT boxChanged();
    }
    m_box->add(std::move(files), some_are_missing);
}

bool Attachments::close() {
    if (!m_box)
        return false;
    const QString caption = m_box->caption();
    close_box();
    m_view->composer()->give_back({.chat = m_view->chat(), .text = caption});
    return true;
}

/// Deletes the box later, because it may still be emitting the signal that it is done.
void Attachments::close_box() {
    m_box.release()->deleteLater();
    Q_EMIT boxChanged();
    Q_EMIT m_view->composerWanted();
}

struct Attachments::Parcel {
    Composer::Written written;  ///< given back if it couldn't be sent
    std::size_t awaited = 0;    ///< results still to come
    QStringList failed_files{}; ///< names with reasons
    QString failed_text{};      ///< why the text failed
    bool is_written_lost = false;
};

void Attachments::send(const std::vector<PendingFile>& files, const QString& caption) {
    Draft message{.text = caption.toStdString()};
    Parcel parcel{.written = m_view->composer()->hand_over(message, caption)};
    const bool needs_message =
        !caption.isEmpty() && (message.reply || files.size() > 1 || is_longer_than_a_message(caption));
    send(files, std::move(message), needs_message, std::move(parcel));
    m_view->composer()->keep_draft(); // until now, the caption was the draft
}

void Attachments::send_as_file(const QString& text) {
    Draft message;
    Parcel parcel{.written = m_view->composer()->hand_over(message, text)};
    send({PendingFile::of_bytes("Message.txt", bytes_of_array(text.toUtf8()))}, std::move(message), false,
         std::move(parcel));
}

/// Hands over everything at once, so that sending doesn't depend on this window any more.
void Attachments::send(const std::vector<PendingFile>& files, Draft message, bool as_message_of_its_own,
                       Parcel new_parcel) {
    const auto parcel = std::make_shared<Parcel>(std::move(new_parcel));
    parcel->awaited = files.size() + as_message_of_its_own;
    const auto chat = m_view->chat().toStdString();
    for (const PendingFile& file : files) {
        OutgoingFile sent = outgoing(file);
        const bool carries_written = &file == &files.front() && !as_message_of_its_own;
        if (carries_written)
            sent.message = message;
        when_done(operations::send_file(m_view->messenger(), chat, std::move(sent)), this,
                  [this, parcel, carries_written,
                   name = shown_file_name(file.name)](const Result<std::string>& result) {
                      if (!result) {
                          parcel->failed_files += name + ": " + text_of(result.error());
                          parcel->is_written_lost |= carries_written;
                      }
                      report(*parcel);
                  });
    }
    if (as_message_of_its_own)
        when_done(operations::send_text(m_view->messenger(), chat, std::move(message)), this,
                  [this, parcel](const Result<std::string>& result) {
                      if (!result) {
                          parcel->failed_text = text_of(result.error());
                          parcel->is_written_lost = true;
                      }
                      report(*parcel);
                  });
    m_view->scroll_to_end();
}

/// Reports failures once all results have arrived.
void Attachments::report(Parcel& parcel) {
    if (--parcel.awaited > 0)
        return;
    QStringList failures;
    if (!parcel.failed_files.isEmpty())
        failures += "Couldn't send " + parcel.failed_files.join(", ");
    if (!parcel.failed_text.isEmpty())
        failures += "Couldn't send: " + parcel.failed_text + ".";
    if (!failures.isEmpty())
        m_view->show_error(failures.join(". "));
    if (parcel.is_written_lost)
        m_view->composer()->give_back(parcel.written);
}

} // namespace velmo
