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

/// The files that the user adds to the open chat, by button, drop or paste, and their way into it.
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

    /// Files go into the send box, and folders too once they are packed.
    Q_INVOKABLE void add(const QList<QUrl>& files);
    /// There is more on the clipboard than a text, perhaps.
    Q_INVOKABLE bool canPaste() const;
    /// What is on the clipboard, if it is more than a text to write with. False: it is pasted as usual.
    Q_INVOKABLE bool paste();
    bool take(const QMimeData& copied);
    /// Sends a text that is too long for a message, as a file.
    void send_as_file(const QString& text);
    /// What was written in the box goes back to the composer. False when it isn't open.
    bool close();

Q_SIGNALS:
    void boxChanged();
    /// What was pasted is a text after all, for the field that has the keyboard.
    void textPasted(const QString& text);

private:
    using Paths = std::vector<std::filesystem::path>;
    /// What goes out together.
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
    /// Does something that takes long, and goes on with what came of it if the same chat is open still.
    template <class Job, class Then> void prepare(Job job, Then then);

    ChatView* m_view;
    std::unique_ptr<SendBox> m_box;
};

} // namespace velmo
