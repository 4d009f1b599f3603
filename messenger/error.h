#pragma once
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace velmo {

namespace sqlite {
struct Error;
}
class StoreError;

/// Why a sticker set couldn't be imported from Telegram.
enum class TelegramError : std::uint8_t { NotFound, Unavailable, TooMany, Failed };

/// Why an operation of the messenger failed. Decide by the kind; message() is for users.
class MessengerError {
public:
    enum Kind : std::uint8_t {
        BadLink, ///< the text isn't a contact link
        OwnLink, ///< it is the user's own link
        UnknownConversation,
        UnknownMessage,
        NotAContact, ///< the person isn't an active contact
        Blocked,     ///< the user has blocked the person
        NotAMember,  ///< the person isn't in that group, or not any more
        NotEditable, ///< not the user's own message, or of a kind that can't be changed
        Empty,       ///< there is nothing left to send
        NotAllowed,  ///< the user's role doesn't allow it
        TooMany,     ///< more people than fit into a group or a call
        NotAPoll,
        NotAPhoto,   ///< not a picture, or not of an allowed type and size
        NotHere,     ///< this PC doesn't have the content
        Stopped,     ///< the messenger ended before the operation did
        InCall,      ///< a call is already running
        NoCall,      ///< no call is running, or none with that id
        Offline,     ///< the link to the server is down
        Server,      ///< the server refused; includes its reason
        Failed,      ///< any other failure; includes a text
        Unsupported, ///< this version can't do it; includes a text
        Telegram,    ///< includes a TelegramError
        Locked,      ///< the account's data is locked with a PIN
        TooBig,      ///< too large to be sent inside a call
        Store,       ///< the account's data can't be read or written; includes a text
    };

    MessengerError(Kind kind) : m_kind(kind) {} // NOLINT: made to convert
    MessengerError(Kind kind, std::string detail) : m_kind(kind), m_detail(std::move(detail)) {}
    MessengerError(TelegramError reason) : m_kind(Telegram), m_telegram(reason) {} // NOLINT: made to convert
    /// Storage errors are converted to Locked or Store wherever they are passed on.
    MessengerError(const sqlite::Error& error); // NOLINT: made to convert
    MessengerError(const StoreError& error);    // NOLINT: made to convert

    Kind kind() const { return m_kind; }
    const std::string& detail() const { return m_detail; }
    TelegramError telegram() const { return m_telegram; }

    /// One line for users, such as "no such conversation" or "storage: database is locked".
    std::string message() const;

    bool operator==(const MessengerError&) const = default;

private:
    Kind m_kind;
    TelegramError m_telegram = TelegramError::Failed;
    std::string m_detail;
};

/// The result of an operation: its value, or why it failed.
template <class T = void> using Result = std::expected<T, MessengerError>;

} // namespace velmo
