#pragma once
#include "platform/files.h"
#include "store/sqlite.h"

#include <string>
#include <variant>

namespace velmo {

/// Why something about an account's stored data failed. Decide by the variant and its code, never by the
/// text:
///
///     if (error.is<StoreError::Locked>()) ...
///     if (error.disk_full()) ...
class StoreError {
public:
    using Sql = sqlite::Error;

    using Io = FileError;

    /// A key could not be taken out of its file, or put into one.
    struct Key {
        enum class Problem {
            KeyringLocked, ///< the user didn't unlock the keyring
            NoKeyring,     ///< this desktop offers none, or it doesn't answer
            NotInKeyring,  ///< the keyring was emptied or belongs to somebody else
            Damaged,       ///< the file is not a key file, or was changed
            Missing,       ///< there is a database, but not the file with its key
        };
        Problem problem;
        std::string text;
    };

    /// The key doesn't open the database, or the file is none.
    struct WrongKey {};

    /// A PIN stands before the database.
    struct Locked {};

    template <typename Reason>
        requires std::constructible_from<std::variant<Sql, Io, Key, WrongKey, Locked>, Reason>
    StoreError(Reason&& reason) : m_reason(std::forward<Reason>(reason)) {} // NOLINT: made to convert

    template <typename Reason> bool is() const { return std::holds_alternative<Reason>(m_reason); }
    /// The details, when it is that reason; else null.
    template <typename Reason> const Reason* as() const { return std::get_if<Reason>(&m_reason); }

    /// No room left on the drive, or in the user's share of it.
    bool disk_full() const;
    /// The folder or its drive may not be written.
    bool read_only() const;

    /// One line for people.
    std::string text() const;

private:
    int system_error() const; ///< errno, or 0

    std::variant<Sql, Io, Key, WrongKey, Locked> m_reason;
};

} // namespace velmo
