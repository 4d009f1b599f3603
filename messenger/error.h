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

/// Why a sticker set didn't come from Telegram.
enum class TelegramError : std::uint8_t { NotFound, Unavailable, TooMany, Failed };

/// Why an operation of the messenger failed. Decide by the kind; message() is for people.
class MessengerError {
public:
    enum Kind : std::uint8_t {
        BadLink, ///< what was given isn't a contact link
        OwnLink, ///< it is the user's own
        UnknownConversation,
        UnknownMessage,
        NotAContact, ///< the person isn't an active contact
        Blocked,     ///< the user has blocked the person
        NotAMember,  ///< somebody isn't, or is no longer, in that group
        NotEditable, ///< not the user's own message, or of a kind that can't be changed
        Empty,       ///< nothing is left to send
        NotAllowed,  ///< the user's role doesn't allow it
        TooMany,     ///< more people than a group or a call takes
        NotAPoll,
        NotAPhoto,   ///< no picture, or none of the allowed kind and size
        NotHere,     ///< this PC doesn't hold the bytes
        Stopped,     ///< the messenger ended before the operation did
        InCall,      ///< a call is running already
        NoCall,      ///< none is running, or none by that name
        Offline,     ///< the link to the server is down
        Server,      ///< the server refused; with its word
        Failed,      ///< any other failure; with a text
        Unsupported, ///< this version can't do it; with a text
        Telegram,    ///< with a TelegramError
        Locked,      ///< the account's data is locked with a PIN
        TooBig,      ///< too large to be sent inside a call
        Store,       ///< the account's data can't be read or written; with a text
    };

    MessengerError(Kind kind) : m_kind(kind) {} // NOLINT: made to convert
    MessengerError(Kind kind, std::string detail) : m_kind(kind), m_detail(std::move(detail)) {}
    MessengerError(TelegramError reason) : m_kind(Telegram), m_telegram(reason) {} // NOLINT: made to convert
    /// Failures of the account's storage become Locked or Store, wherever they are handed upwards.
    MessengerError(const sqlite::Error& error); // NOLINT: made to convert
    MessengerError(const StoreError& error);    // NOLINT: made to convert

    Kind kind() const { return m_kind; }
    const std::string& detail() const { return m_detail; }
    TelegramError telegram() const { return m_telegram; }

    /// One line for people, such as "no such conversation" or "storage: database is locked".
    std::string message() const;

    bool operator==(const MessengerError&) const = default;

private:
    Kind m_kind;
    TelegramError m_telegram = TelegramError::Failed;
    std::string m_detail;
};

/// What an operation of the messenger gives: its value, or why it has none.
template <class T = void> using Result = std::expected<T, MessengerError>;

} // namespace velmo
