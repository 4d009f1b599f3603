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

/// Files: sending and receiving, what a window shows of them, and their way into the user's folders. What
/// changes on its own comes as FileProgress, FileDone, FileFailed, FileSaved and RecipientProgress (see
/// messenger/event.h), some ten times a second for each file at most; all that these tell can be read here.
namespace velmo {

/// A file on its way out.
struct OutgoingFile {
    std::variant<std::filesystem::path, Bytes> content;
    Draft message{};                   ///< the caption, which may be empty, and what it answers and mentions
    std::optional<std::string> name{}; ///< none: that of the path
    std::optional<std::string> mime{}; ///< none: by the ending of the name
    std::optional<FileKind> kind{};    ///< none: Image or File, by the media type
    std::optional<double> duration{};  ///< seconds
    std::optional<StickerView> sticker{}; ///< for the kind Sticker
    std::optional<Bytes> thumb{}; ///< a small JPEG to show until the file is there; none: made from it
};

/// All that is known of one file.
struct FileDetails {
    FileView file;
    double progress = 0; ///< of reading in, sending or receiving, from 0 to 1
    /// A picture of what was saved into a folder, to show without it.
    std::optional<Bytes> preview{};
    /// For the state Saved. The user may have moved the file since.
    std::optional<std::filesystem::path> saved_as{};
    std::optional<std::string> message{};
    std::optional<std::string> conversation{};
    std::int64_t ts = 0; ///< of the message, in milliseconds since 1970
    bool mine = false;
};

/// Somebody for whom a sent file is meant.
struct FileRecipient {
    enum class State : std::uint8_t { Receiving, Paused, Waiting, HasIt };
    AccountId account{};
    std::string name{};
    State state = State::Waiting;
    double progress = 0;
};

namespace views {

std::optional<FileDetails> file(const Messenger& messenger, std::string_view id);
/// Who has an own file: those who are receiving it first, those who have it last. None for other files.
std::optional<std::vector<FileRecipient>> file_recipients(const Messenger& messenger, std::string_view id);

/// The content of a picture, a voice note or another small file, wherever it lies, to show or play it; its
/// preview when it isn't here (any more). It may take longer than a window can wait.
Operation<Bytes> file_content(const Messenger& messenger, std::string id);

/// Whether received files are saved for people for whom nothing else was chosen (Person::save_files).
bool saves_files(const Messenger& messenger);
/// Whether those from this person are.
bool saves_files_of(const Messenger& messenger, const AccountId& account);
/// Where received files go.
std::filesystem::path downloads_folder(const Messenger& messenger);
/// The folder in it that the account has for itself. It may be missing.
std::filesystem::path account_folder(const Messenger& messenger);

} // namespace views

namespace operations {

/// Gives the id of the new message as soon as it stands in the chat. The file is read in and sent from then
/// on, whatever happens to the program; the path must stay there until it is read. Files and texts sent one
/// after the other keep their order.
Operation<std::string> send_file(Messenger& messenger, std::string conversation, OutgoingFile file);
/// Fetches a file that isn't here, or didn't arrive, from wherever it can be had. Events tell how it goes.
Operation<> fetch_file(Messenger& messenger, std::string id);

/// How many copies went out, comments included, and how many couldn't.
struct Forwarded {
    std::size_t sent = 0;
    std::size_t failed = 0;
};
/// Sends messages on as own ones that name their first author, the oldest first, each chat after the other.
/// The comment goes first. Nothing goes out of secret chats or into them.
Operation<Forwarded> forward(Messenger& messenger, std::vector<std::string> messages,
                             std::vector<std::string> conversations, std::string comment = {});

/// Puts a copy into a folder under a free name and gives its path. Without a folder it goes where the files
/// of its sender go.
Operation<std::filesystem::path> export_file(Messenger& messenger, std::string id,
                                             std::optional<std::filesystem::path> folder = {});
/// Writes a copy to exactly this path. What stood there is replaced whole, or not at all.
Operation<> save_file_as(Messenger& messenger, std::string id, std::filesystem::path target);

/// The folder into which somebody's files are saved, made when it is missing.
Operation<std::filesystem::path> folder_of(Messenger& messenger, AccountId account);

/// Whether received files are saved into a folder: those of everybody for whom nothing else is chosen, ...
Operation<> set_saves_files(Messenger& messenger, bool on);
/// ... and those of one person.
Operation<> set_saves_files_of(Messenger& messenger, AccountId account, bool on);
/// Where received files go from now on; none: the user's own folder for downloads.
Operation<> set_downloads_folder(Messenger& messenger, std::optional<std::filesystem::path> folder);
/// The same at once, as long as this messenger lives, and without a word to the account.
void use_downloads_folder(Messenger& messenger, std::filesystem::path folder);

} // namespace operations
} // namespace velmo
