#pragma once
#include "messenger/messages.h"
#include "messenger/messenger.h"
#include "messenger/operation.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

/// Files: sending and receiving them, displaying them, and saving them in the user's folders. Their progress
/// is reported by FileProgress, FileDone, FileFailed, FileSaved and RecipientProgress (see
/// messenger/event.h), at most about ten times a second for each file; everything these report can also be
/// read here.
namespace velmo {

/// A file to be sent.
struct OutgoingFile {
    std::variant<std::filesystem::path, Bytes> content;
    Draft message{};                      ///< the caption, which may be empty, with its reply and mentions
    std::optional<std::string> name{};    ///< nothing: taken from the path
    std::optional<std::string> mime{};    ///< nothing: determined by the file's extension
    std::optional<FileKind> kind{};       ///< nothing: Image or File, depending on the media type
    std::optional<double> duration{};     ///< seconds
    std::optional<StickerView> sticker{}; ///< for FileKind::Sticker
    /// A small JPEG to show until the file has arrived; nothing: generated from the file.
    std::optional<Bytes> thumb{};
};

/// Everything known about a file.
struct FileDetails {
    FileView file;
    double progress = 0; ///< of reading, sending or receiving it, from 0 to 1
    /// A small picture of a file that was saved in a folder, to show it without reading that file.
    std::optional<Bytes> preview{};
    /// Set in the state Saved. The user may have moved the file since.
    std::optional<std::filesystem::path> saved_as{};
    std::optional<std::string> message{};
    std::optional<std::string> conversation{};
    std::int64_t ts = 0; ///< time of the message, in milliseconds since 1970
    bool mine = false;
};

/// A recipient of a sent file.
struct FileRecipient {
    enum class State : std::uint8_t { Receiving, Paused, Waiting, HasIt };
    AccountId account{};
    std::string name{};
    State state = State::Waiting;
    double progress = 0;
};

namespace views {

std::optional<FileDetails> file(const Messenger& messenger, std::string_view id);
/// Who has received a file sent by the user: people who are receiving it come first, those who have it last.
/// Returns nothing for other files.
std::optional<std::vector<FileRecipient>> file_recipients(const Messenger& messenger, std::string_view id);

/// The content of a picture, a voice note or another small file, wherever it is stored, to show or play it;
/// its preview if the content isn't here, or not any more. May take longer than a window can wait.
Operation<Bytes> file_content(const Messenger& messenger, std::string id);

/// Whether received files are saved, for people without a setting of their own (Person::save_files).
bool saves_files(const Messenger& messenger);
/// Whether those from this person are.
bool saves_files_of(const Messenger& messenger, const AccountId& account);
/// The folder in which received files are saved.
std::filesystem::path downloads_folder(const Messenger& messenger);
/// The account's own folder within it, which may not exist.
std::filesystem::path account_folder(const Messenger& messenger);

} // namespace views

namespace operations {

/// Returns the id of the new message as soon as it is in the chat. From then on the file is read and sent
/// whatever happens to the program. If that ends first, the file is looked for at its path after the next
/// start, and must be unchanged. Files and texts sent one after the other keep their order.
Operation<std::string> send_file(Messenger& messenger, std::string conversation, OutgoingFile file);
/// Fetches a file that isn't on this PC, from wherever it is available. Events report the progress.
Operation<> fetch_file(Messenger& messenger, std::string id);

/// How many copies were sent, including comments, and how many couldn't be.
struct Forwarded {
    std::size_t sent = 0;
    std::size_t failed = 0;
};
/// Forwards messages as new ones that name the original author, to one chat after the other, with the oldest
/// message first. The comment precedes them. Nothing can be forwarded from or to secret chats.
Operation<Forwarded> forward(Messenger& messenger, std::vector<std::string> messages,
                             std::vector<std::string> conversations, std::string comment = {});

/// Saves a copy in a folder under an unused name and returns its path. If no folder is given, it is saved
/// where files from this sender usually go.
Operation<std::filesystem::path> export_file(Messenger& messenger, std::string id,
                                             std::optional<std::filesystem::path> folder = {});
/// Saves a copy at exactly this path. An existing file there is replaced completely or not at all.
Operation<> save_file_as(Messenger& messenger, std::string id, std::filesystem::path target);

/// The folder in which somebody's files are saved, created if necessary.
Operation<std::filesystem::path> folder_of(Messenger& messenger, AccountId account);

/// Whether received files are saved: for everybody without a setting of their own, ...
Operation<> set_saves_files(Messenger& messenger, bool on);
/// ... and for one person.
Operation<> set_saves_files_of(Messenger& messenger, AccountId account, bool on);
/// Sets where received files are saved from now on; nothing: the user's downloads folder.
Operation<> set_downloads_folder(Messenger& messenger, std::optional<std::filesystem::path> folder);
/// Sets the folder immediately and for as long as this messenger exists, without storing it in the account.
void use_downloads_folder(Messenger& messenger, std::filesystem::path folder);

} // namespace operations
} // namespace velmo
