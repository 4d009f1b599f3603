#pragma once
#include "app/files/pending_file.h"
#include "messenger/messages.h"

#include <QObject>
#include <QUrl>
#include <QtQml/qqmlregistration.h>

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

Q_MOC_INCLUDE("app/files/send_box.h")

class QMimeData;

namespace velmo {

class ChatView;
class SendBox;

/// Adds files to the open chat by button, drag and drop, or pasting.
class Attachments : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has them")
    /// Null while it is closed.
    Q_PROPERTY(SendBox* box READ box NOTIFY boxChanged)

public:
    explicit Attachments(ChatView& view);
    ~Attachments() override;

    SendBox* box() const { return m_box.get(); }

    /// Opens the send box with these files; folders are packed first.
    Q_INVOKABLE void add(const QList<QUrl>& files);
    /// Whether the clipboard might contain more than text.
    Q_INVOKABLE bool canPaste() const;
    /// Takes what is on the clipboard, unless it is ordinary text. Returns false if it should be pasted as
    /// usual.
    Q_INVOKABLE bool paste();
    bool paste(const QMimeData& copied);
    /// Sends a text that is too long for a message as a file.
    void send_as_file(const QString& text);
    /// Closes the send box and returns its text to the composer. Returns false if it wasn't open.
    bool close();

Q_SIGNALS:
    void boxChanged();
    /// What was pasted turned out to be text, for the field that has the keyboard focus.
    void textPasted(const QString& text);

private:
    using Paths = std::vector<std::filesystem::path>;
    /// Everything that is sent together.
    struct Parcel;

    void add_paths(Paths paths, bool with_folders);
    void paste_paths(Paths paths, const QMimeData& copied);
    bool paste_without_paths(const QMimeData& copied);
    void pack(Paths folders);
    bool paste_picture(const QMimeData& copied);
    void add_to_box(std::vector<PendingFile> files, bool some_are_missing = false);
    void close_box();
    void send(const std::vector<PendingFile>& files, const QString& caption);
    void send(const std::vector<PendingFile>& files, Draft message, bool as_message_of_its_own,
              Parcel new_parcel);
    void report(Parcel& parcel);
    /// Runs a slow job and continues with its result if the same chat is still open.
    template <class Job, class Then> void prepare(Job job, Then then);

    ChatView* m_view;
    std::unique_ptr<SendBox> m_box;
};

} // namespace velmo
